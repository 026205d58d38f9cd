#pragma once

// Which events of the device and its printer go to a syslog server, and to which.

#include "settings/names.h" // key_syslog_server

namespace vireo {

inline constexpr Setting<bool> key_syslog_enabled{0x8801200D};
inline constexpr Setting<uint32_t> key_syslog_facility{0x88011006};   // 6 line printers, 16 to 23 local use
inline constexpr Setting<uint32_t> key_syslog_limit{0x88012004};      // messages a minute, 0: any number
inline constexpr Setting<uint32_t> key_syslog_threshold{0x88012005};  // the least severity that is sent
inline constexpr uint32_t syslog_threshold_off = 8;                   // nothing is sent
inline constexpr Setting<std::string> key_latest_message{0x18012015}; // of each printer port

} // namespace vireo
