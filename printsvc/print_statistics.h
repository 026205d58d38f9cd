#pragma once

// What the print services count, for management and the web pages. The keys exist from the start.

#include "datastore/dm.h"
#include "settings/access.h"

namespace vireo {

inline constexpr Key count_jobs = 0x084D0023, count_refused = 0x084D0001, count_aborted = 0x084D0004,
                     count_closed_by_printer = 0x084D0008, count_idle = 0x084D0009,
                     count_connected = 0x084D0026, count_accepted = 0x084D0027, count_over_ipv6 = 0x084D002B;
inline constexpr Key bytes_received = 0x084D0018,
                     bytes_sent = 0x084D0019; // of the present client, or the last one
inline constexpr Key all_bytes_received = 0x084D0020, all_bytes_sent = 0x084D0021;
inline constexpr Key present_client = 0x204D0017, last_client = 0x204D0013, present_client_port = 0x084D001B;
inline constexpr Key aborted_client = 0x204D0006, aborted_client_port = 0x084D0007, time_of_abort = 0x084D0016,
                     reason_of_abort = 0x184D0005;

} // namespace vireo
