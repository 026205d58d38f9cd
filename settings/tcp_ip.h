#pragma once

// What the TCP/IP stack is told.

#include "settings/setting.h"

#include <cstdint>

namespace vireo {

inline constexpr Setting<uint32_t> key_tcp_mss{0x8801100D};
inline constexpr Setting<bool> key_multiple_tcp_connections{0x88011036};
inline constexpr Setting<uint32_t> key_tcp_window{0x0801201C};
inline constexpr Setting<int32_t> key_ttl_slp{0x8801102D}; // -1 turns IPv4 multicast off
inline constexpr Setting<bool> key_ipv4_multicast{0x8801103E};
inline constexpr Setting<bool> key_gateway_disabled{0x88011022};
inline constexpr Setting<bool> key_icmp_timestamps{0x88012026};

} // namespace vireo
