#pragma once

// The IPv6 addresses, where they come from, and who is told when they change. Addresses are 16 bytes in network order.

#include "settings/setting.h"

#include <cstdint>

namespace vireo {

inline constexpr Setting<bool> loamKeyTcpConfigTCPIPv6State{0x08501002}; // 1 while services may use IPv6

// What the device has. An address may be of use when its state is 1. The manual one is kept with state 0 while it is not to
// be used.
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
inline constexpr Key key_ipv6_addresses = 0x90501003; // that many instances; for all to read
// To set the manual address, write its record here with type 4 and state 1, or 0 to keep it without using it. An address of
// zeros takes it away.
inline constexpr Key key_ipv6_address_request = 0x1050100A;

inline constexpr Setting<bool> key_ipv6_autoconfiguration{0x8850100E}; // addresses from what routers announce
enum Dhcpv6Policy : uint32_t {
    dhcpv6_always = 0,
    dhcpv6_without_router = 1, // or without autoconfiguration
    dhcpv6_by_router = 2       // as the router's flags M and O say
};
inline constexpr Setting<Dhcpv6Policy> key_dhcpv6_policy{0x88501001};
inline constexpr Key key_dhcpv6_leases = 0x1050100C; // what the server has given; 5 instances

inline constexpr Setting<std::string> key_ipv6_domain_name{0x98501004};
inline constexpr Key key_ipv6_dns_servers = 0x9050100B; // 2 instances of 16 bytes

// Services that want to be told of a stop and start of IPv6, as with IPv4 (settings/addresses.h)
inline constexpr Setting<uint32_t> key_ipv6_app_registration{0x08501008};
inline constexpr Setting<uint32_t> key_ipv6_app_acknowledgement{0x08501009};

inline constexpr Key key_ipv6_protocol = 0x08090037;                     // switches the stack's IPv6 on and off
inline constexpr Key key_ipv6_manager_command = 0x10501007;              // from the system manager
inline constexpr Setting<uint32_t> key_ipv6_address_updates{0x0850100D}; // that the stack reported, counted
inline constexpr Key key_dhcpv6_started = 0x084D0029;

} // namespace vireo
