#pragma once

// Protocol stacks that can be switched off (settings/system.h has the switches). For each there is a state that its users
// follow, one that the stack itself follows, and a counter on which both acknowledge a change by adding 1.

#include "settings/llc.h"
#include "settings/setting.h"
#include "settings/system.h"

namespace vireo {

inline constexpr Setting<uint32_t> key_ipx_stack_state{0x08090001}, key_ipx_protocol{0x08090009},
    key_ipx_acknowledgement{0x08090005};
inline constexpr Setting<uint32_t> key_appletalk_state{0x08090004}, key_appletalk_protocol{0x0809000C},
    key_appletalk_acknowledgement{0x08090008};
inline constexpr Setting<uint32_t> key_tcp_ip_acknowledgement{0x08090007}, key_ipv4_protocol{0x0809000B};
inline constexpr Setting<uint32_t> key_ipv6_stack_acknowledgement{0x08090036}; // the rest is in settings/ipv6.h

constexpr uint32_t getDefaultTransportSettings() { // of `key_enabled_stacks`: everything on
    return 0xAA00003E;
}

// TCP
inline constexpr Setting<uint32_t> key_segment_lifetime{0x8809001C}; // seconds: 5 to 120
inline constexpr Setting<uint32_t> count_segments_in_order{0x084D001C}, count_segments_out_of_order{0x084D001D},
    count_window_probes{0x084D001E}, count_useless_segments{0x084D001F};

} // namespace vireo
