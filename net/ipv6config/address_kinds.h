#pragma once

// What an IPv6 address is for, by its first bits.

#include "net/ipv6config/dhcpv6_message.h"

#include <algorithm>

namespace vireo {

inline Ipv6Bytes ipv6Bytes(const uint8_t* address) {
    Ipv6Bytes bytes;
    std::copy_n(address, bytes.size(), bytes.begin());
    return bytes;
}
inline bool isUnspecified(const Ipv6Bytes& address) {
    return address == Ipv6Bytes{};
}
inline bool isLoopback(const Ipv6Bytes& address) {
    return address == Ipv6Bytes{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};
}
inline bool isMulticast(const Ipv6Bytes& address) {
    return address[0] == 0xFF;
}
inline bool isLinkLocal(const Ipv6Bytes& address) {
    return address[0] == 0xFE && (address[1] & 0xC0) == 0x80;
}
inline bool isMappedIpv4(const Ipv6Bytes& address) {
    constexpr uint8_t prefix[] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    return std::equal(std::begin(prefix), std::end(prefix), address.begin());
}

} // namespace vireo
