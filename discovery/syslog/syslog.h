#pragma once

// The syslog client: sends the events of the device and its printer as one-line messages over UDP to one server. It watches
// the printer and a few settings itself; everybody else reports through datastore/syslog.h.

#include "datastore/key.h"
#include "settings/names.h" // key_syslog_server

namespace vireo {

inline constexpr Key key_syslog_enabled = 0x8801200D;
inline constexpr Key key_syslog_facility = 0x88011006;  // 6: line printers
inline constexpr Key key_syslog_limit = 0x88012004;     // messages a minute, 0: any number
inline constexpr Key key_syslog_threshold = 0x88012005; // the least important severity that is sent
inline constexpr uint32_t syslog_threshold_off = 8;     // and above: nothing is sent
inline constexpr Key key_latest_message = 0x18012015;   // of each printer port

int syslogInit(); // start-up only: the keys, and the call for everybody
int syslogActv(); // the task "tSyslog" and the device "/dev/syslog", which sends what is written to it

} // namespace vireo
