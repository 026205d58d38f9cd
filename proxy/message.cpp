#include "proxy/message.h"

#include "platform/errors.h"

#include <algorithm>
#include <cstring>

namespace vireo {

uint8_t xipWireError(int error) {
    constexpr int own_errors = 0x031B0000, byte = 0xFF;
    constexpr int prototype = 41, no_option = 42, protocol_family = 46;
    constexpr struct {
        int error;
        uint8_t wire;
    } rows[] = {
        {0, 0},
        {error_fault, 1},
        {prototype, 0x1D},
        {no_option, 0x1D},
        {error_protocol_unsupported, 0x1D},
        {error_not_supported, 0x12},
        {protocol_family, 0x12},
        {error_family_unsupported, 0x12},
        {error_address_in_use, 0x17},
        {error_address_not_available, 1},
        {error_network_unreachable, 0x34},
        {error_connection_reset, 0x36},
    };
    if ((error & ~byte) == own_errors) return uint8_t(error);
    for (const auto& row : rows)
        if (row.error == error) return row.wire;
    return uint8_t(xip_system_error);
}

void XipAddress::setHost(std::string_view host) {
    std::memcpy(storage.ss_data + (isIpv6() ? 6 : 2), host.data(), host.size());
}

std::string XipAddress::wireForm() const {
    std::string bytes(reinterpret_cast<const char*>(&storage), size_t(length));
    if (storage.ss_family == family_ipx) bytes[1] = char(xip_family_ipx);
    return bytes;
}

bool XipAddress::isAny() const {
    const std::string_view bytes = host();
    return std::all_of(bytes.begin(), bytes.end(), [](char byte) { return byte == 0; });
}

bool XipAddress::isLoopback() const {
    constexpr char ipv4[] = {127, 0, 0, 1}, ipv6[16] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
    return host() == (isIpv6() ? std::string_view(ipv6, sizeof ipv6) : std::string_view(ipv4, sizeof ipv4));
}

XipMessage::XipMessage(XipType type, uint32_t handle, uint32_t endpoint) : length_(header) {
    setType(type);
    setWord(4, handle);
    setWord(8, endpoint);
}

uint32_t XipMessage::word(int at) const {
    return at + 4 <= length_ ? loadBig32(bytes_ + at) : 0;
}

void XipMessage::setWord(int at, uint32_t value) {
    storeBig32(bytes_ + at, value);
}

std::string_view XipMessage::text(int at, uint32_t length) const {
    const uint32_t there = uint32_t(std::max(length_ - at, 0));
    return {reinterpret_cast<const char*>(bytes_) + std::min(at, length_), std::min(length, there)};
}

void XipMessage::append(std::string_view data) {
    const size_t count = std::min(data.size(), size_t(largest - length_));
    std::memcpy(bytes_ + length_, data.data(), count);
    length_ += int(count);
}

void XipMessage::append(uint32_t word) {
    uint8_t bytes[4];
    storeBig32(bytes, word);
    append({reinterpret_cast<char*>(bytes), sizeof bytes});
}

bool XipMessage::readAddress(int at, XipAddress* address) const {
    const uint32_t length = word(at);
    const std::string_view bytes = text(at + 4, length);
    if ((length != sizeof(sockaddr_in) && length != sizeof(sockaddr_in6)) || bytes.size() != length)
        return false;
    *address = {};
    address->length = int(length);
    std::memcpy(static_cast<void*>(&address->storage), bytes.data(), length);
    address->storage.ss_len = uint8_t(length);
    if (length == sizeof(sockaddr_in6)) return address->storage.ss_family == family_ipv6;
    if (address->storage.ss_family == xip_family_ipx) address->storage.ss_family = family_ipx;
    return address->storage.ss_family == family_ipv4 || address->storage.ss_family == family_ipx;
}

void XipMessage::writeAddress(int at, const XipAddress& address) {
    length_ = at;
    append(uint32_t(address.length));
    append(address.wireForm());
}

} // namespace vireo
