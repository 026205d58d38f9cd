#pragma once

// Sockets for whole Ethernet frames of one type or one 802.2 SAP, beside the IP stack: family 42, datagrams.
// `bind` with neither takes a free SAP; the address is a `sockaddr_mac` (net/sockets/socket_address.h).

#include "net/drivers/end.h"

namespace vireo {

inline constexpr int mac_get_mtu = int(0xC0047301);     // uint32_t
inline constexpr int mac_join_group = int(0xC0047302);  // MacAddress
inline constexpr int mac_leave_group = int(0xC0047303); // MacAddress

int netmac_init(); // start-up only: 0

} // namespace vireo
