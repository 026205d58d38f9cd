#pragma once

// Keys through which the modules of the ground floor meet, which may not include each other's headers.

#include "settings/setting.h"

namespace vireo {

// Shutdown: a request, and the counter on which everybody who heard it answers by adding 1.
inline constexpr Key key_shutdown_applications = 0x080F0000;
inline constexpr Key key_applications_stopped = 0x080F0001;
inline constexpr Key key_shutdown_services = 0x080F0002;
inline constexpr Key key_services_stopped = 0x080F0003;

// One bit for each protocol stack that is switched on. What is read is the outcome of what was written.
inline constexpr Setting<uint32_t> key_enabled_stacks{0x8809000D};
inline constexpr uint32_t stack_ipx = 0x02, stack_llc = 0x04, stack_tcp_ip = 0x08, stack_appletalk = 0x10,
                          stack_ipv6 = 0x20;
inline constexpr Key key_tcp_ip_state = 0x08090003; // the IPv4 stack: 1 on, 0 off
inline constexpr Key key_ipv6_state = 0x08090035;

inline constexpr Key key_mac_address = 0x900C0000;     // written when a locally administered address is set
inline constexpr Key key_driver_restarts = 0x080C0009; // counts the restarts of the network driver
inline constexpr Key key_driver_name = 0x180C0002;
inline constexpr Key key_driver_unit = 0x080C0003;

} // namespace vireo
