#pragma once

// Frames by hand, for tests that play the other side: each function puts its header in front of what it is
// given, with lengths and sums that are right.

#include "platform/bytes.h"

#include <array>
#include <vector>

namespace vireo {

using Bytes = std::vector<uint8_t>;
using Ipv6Bytes = std::array<uint8_t, 16>;

inline constexpr uint32_t peer_address = ipv4(10, 1, 2, 9);
inline const Bytes peer_station = {2, 0, 0, 0, 0, 9};
inline constexpr Ipv6Bytes peer_ipv6 = {0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFE, 0, 0, 9};
inline constexpr Ipv6Bytes all_nodes = {0xFF, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1};

Bytes operator+(Bytes first, const Bytes& second);
uint16_t internetSum(const Bytes& data); // complemented, in network order

Bytes ethernetFrame(uint16_t type, const Bytes& data); // from the peer to the card
Bytes ethernetFrame(uint16_t type, const Bytes& data, const Bytes& to);

struct Ipv4Header {
    uint8_t protocol;
    uint32_t from = peer_address, to;
    uint16_t id = 1, fragment = 0; // flags and offset
};
Bytes ipv4Packet(const Ipv4Header& header, const Bytes& data);
Bytes echoRequest(uint8_t code, const Bytes& data);

struct Ports {
    uint16_t from, to;
};
Bytes udpSegment(const Ipv4Header& header, Ports ports, const Bytes& data);
Bytes tcpSegment(const Ipv4Header& header, Ports ports, uint8_t flags, uint32_t sequence = 1,
                 uint32_t acknowledged = 0, uint16_t window = 8192);

Bytes ipv6Packet(uint8_t protocol, const Ipv6Bytes& from, const Ipv6Bytes& to, const Bytes& data);
Bytes icmpv6(const Ipv6Bytes& from, const Ipv6Bytes& to, Bytes message); // the whole packet

} // namespace vireo
