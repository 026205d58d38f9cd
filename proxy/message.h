#pragma once

// The messages between the printer and the transport proxy. The printer asks for endpoints (sockets of the card) and the card
// answers; the card also tells what happens to them. Words are big-endian. Whatever is read is checked against the length that
// was received.

#include "net/sockets/socket_address.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace vireo {

enum XipType : uint8_t {
    xip_new_state_ind = 0x10,
    xip_new_state_res = 0x11,
    xip_accept_ack = 0x12,
    xip_accept_req = 0x13,
    xip_bind_ack = 0x14,
    xip_bind_req = 0x15,
    xip_close_ack = 0x16,
    xip_close_req = 0x17,
    xip_conf_ind = 0x18,
    xip_conn_ack = 0x19,
    xip_conn_ind = 0x1A,
    xip_conn_req = 0x1B,
    xip_discon_ack = 0x1C,
    xip_discon_ind = 0x1D,
    xip_discon_req = 0x1E,
    xip_info_ack = 0x1F,
    xip_info_req = 0x20,
    xip_open_ack = 0x21,
    xip_open_req = 0x22,
    xip_ordrel_ind = 0x23,
    xip_ordrel_ack = 0x24,
    xip_ordrel_req = 0x25,
    xip_sys_info_ack = 0x26,
    xip_sys_info_req = 0x27,
    xip_unbind_ack = 0x28,
    xip_unbind_req = 0x29,
    xip_unitdata_in = 0x2A,
    xip_unitdata_out = 0x2B,
};

// What requests fail with, besides the error numbers of the sockets. The printer gets the last byte.
enum XipError : int {
    xip_bad_operation = 0x031B0002,
    xip_no_endpoint = 0x031B0004,
    xip_wrong_state = 0x031B0006,
    xip_system_error = 0x031B0008,
    xip_no_such_transport = 0x031B0031,
    xip_unavailable = 0x031B0034,
    xip_no_connection = 0x031B0035,
};
uint8_t xipWireError(int error); // of either kind

// An address as the sockets take it, and as it travels: there the IPX family has another number.
inline constexpr uint8_t xip_family_ipx = 6;
struct XipAddress {
    sockaddr_storage storage;
    int length = 0;

    std::string wireForm() const;

    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&storage); }
    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
    bool isIpv6() const { return length == sizeof(sockaddr_in6); }
    uint16_t port() const { return loadBig16(storage.ss_data); }
    void setPort(uint16_t port) { storeBig16(storage.ss_data, port); }
    std::string_view host() const { // the 4 or 16 bytes of the address alone
        return isIpv6() ? std::string_view(reinterpret_cast<const char*>(storage.ss_data) + 6, 16)
                        : std::string_view(reinterpret_cast<const char*>(storage.ss_data) + 2, 4);
    }
    void setHost(std::string_view host); // of the same length
    bool isAny() const;
    bool isLoopback() const;
};

class XipMessage {
public:
    static constexpr int largest = 1280, header = 12;

    XipMessage() = default;
    XipMessage(XipType type, uint32_t handle, uint32_t endpoint); // an indication

    uint8_t* buffer() { return bytes_; } // `largest` bytes to receive into
    const uint8_t* data() const { return bytes_; }
    int length() const { return length_; }
    void setLength(int length) { length_ = length; }

    XipType type() const { return XipType(bytes_[0]); }
    void setType(XipType type) { bytes_[0] = type; }
    void setError(uint8_t error) { bytes_[1] = error; }
    uint32_t handle() const { return word(4); }
    uint32_t endpoint() const { return word(8); }
    void setEndpoint(uint32_t id) { setWord(8, id); }

    uint32_t word(int at) const; // 0 beyond the end
    void setWord(int at, uint32_t value);
    std::string_view text(int at, uint32_t length) const; // cut at the end
    void append(std::string_view data);                   // as much as fits
    void append(uint32_t word);

    // A length word with the address behind it. False when the length is none of the two, or more than there is.
    bool readAddress(int at, XipAddress* address) const;
    void writeAddress(int at, const XipAddress& address); // and the message ends there

private:
    uint8_t bytes_[largest] = {};
    int length_ = 0;
};

} // namespace vireo
