#pragma once

// What the IPv6 configuration shows of itself in the data store.

#include "datastore/setting.h"

#include <cstdint>

namespace vireo {

inline constexpr Setting<uint32_t> loamKeyTcpConfigTCPIPv6State{0x08501002}; // 1 while services may use IPv6

enum Ipv6AddressType : int8_t { ipv6_free, ipv6_link_local, ipv6_stateless, ipv6_by_dhcp, ipv6_manual };
struct qvIPv6AddrInfo_t {
    uint8_t address[16];
    uint16_t prefixLength;
    uint8_t unused[2];
    int8_t state; // 1 when no other station has it
    Ipv6AddressType type;
    uint8_t alignment[2];
};
static_assert(sizeof(qvIPv6AddrInfo_t) == 24);
inline constexpr int most_ipv6_addresses = 7;
inline constexpr Key key_ipv6_addresses = 0x90501003; // that many instances

} // namespace vireo
