#include "discovery/slp/slp.h"

#include "platform/bytes.h"

#include <cstdio>
#include <string_view>

namespace vireo {

namespace {

enum Function : uint8_t { attribute_request = 6, attribute_reply = 7 };
constexpr uint8_t version = 1;
constexpr size_t header_length = 12;
constexpr std::string_view language_and_encoding("en\0\3", 4), our_type = "service:x-qvnp-discover:";

void add16(std::string& bytes, size_t value) {
    bytes += static_cast<char>(value >> 8);
    bytes += static_cast<char>(value);
}

// An address from the front of a list, with its comma.
std::optional<uint32_t> takeAddress(std::string_view& list) {
    uint32_t address = 0;
    for (int octet = 0; octet < 4; ++octet) {
        uint32_t value = 0;
        size_t digits = 0;
        for (; digits < list.size() && list[digits] >= '0' && list[digits] <= '9' && value < 256; ++digits)
            value = value * 10 + static_cast<uint32_t>(list[digits] - '0');
        list.remove_prefix(digits);
        if (digits == 0 || value > 255) return {};
        address |= value << 8 * octet;
        const char end = octet < 3 ? '.' : ',';
        if (list.empty() && octet == 3) return address;
        if (list.empty() || list[0] != end) return {};
        list.remove_prefix(1);
    }
    return address;
}

} // namespace

std::optional<SlpRequest> readSlpRequest(std::span<const uint8_t> message) {
    const std::string_view bytes(reinterpret_cast<const char*>(message.data()), message.size());
    if (bytes.size() < header_length || bytes.size() > longest_slp_message || message[0] != version ||
        message[1] != attribute_request || loadBig16(&message[2]) != bytes.size() || message[5] != 0 ||
        bytes.substr(6, 4) != language_and_encoding)
        return {};
    size_t at = header_length;
    std::string_view fields[4]; // previous responders, URL, scopes, attributes
    for (std::string_view& field : fields) {
        if (bytes.size() - at < 2) return {};
        const size_t length = loadBig16(&message[at]);
        at += 2;
        if (bytes.size() - at < length) return {};
        field = bytes.substr(at, length);
        at += length;
    }
    if (at != bytes.size() || fields[1] != our_type || !fields[2].empty() || !fields[3].empty()) return {};
    return SlpRequest{.xid = loadBig16(&message[10]), .responders = std::string(fields[0])};
}

bool isAnsweredBy(const std::string& responders, uint32_t address) {
    for (std::string_view list = responders; !list.empty();) {
        const auto one = takeAddress(list);
        if (!one || *one == address) return true;
    }
    return false;
}

std::string slpReply(uint16_t xid, const SlpFacts& facts) {
    constexpr size_t longest_device_id = 1024;
    const auto octet = [&](int number) { return facts.ip_address >> 8 * number & 0xFF; };
    char ports[8], address[20];
    std::snprintf(ports, sizeof ports, "%02d", facts.ports);
    std::snprintf(address, sizeof address, "%03u.%03u.%03u.%03u", octet(0), octet(1), octet(2), octet(3));
    const bool has_id = !facts.device_id.empty() && facts.device_id.size() <= longest_device_id;
    const std::string attributes =
        "(x-qv-ver=01)(x-qv-prod_id=" + facts.product + ")(x-qv-guid=" + facts.factory_address +
        ")(x-qv-mac=" + facts.address_in_use + ")(x-qv-num_port=" + ports + ")(x-qv-ip=" + address +
        ")(x-qv-hn=" + (facts.host.empty() ? "0" : facts.host) +
        ")(x-qv-p1=" + (has_id ? facts.device_id : "0") + ')';
    const size_t length = header_length + 4 + attributes.size();
    if (length > longest_slp_message) return {};
    std::string reply{version, attribute_reply};
    add16(reply, length);
    reply += std::string(2, '\0'); // flags and dialect
    reply += language_and_encoding;
    add16(reply, xid);
    add16(reply, 0); // no error
    add16(reply, attributes.size());
    return reply + attributes;
}

} // namespace vireo
