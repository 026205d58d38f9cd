#pragma once

// The IPv4 configuration manager owns the address of the print server. While there is none it has one searched for
// (net/ipconfig/address_search.h), and it tells the services when IPv4 may be used.
//
// Nothing writes an address to the interface but the reconfiguration that the system manager drives: stop the
// services, change the address, start them again.

#include <cstdint>

namespace vireo {

int vireo_tcpMgrInit(); // start-up only: creates the keys
int vireo_tcpMgrActv(); // starts the task "loamTCPMGR"

void tcpMgrShow(); // for the console: the address, where it is from, and who is waited for

bool isFirstStart(); // nobody and no method has configured IPv4 since the device started

// Services take part in a stop and start of IPv4 through these: they are asked once for each change of
// loamKeyTcpConfigTCPIPState, and have three seconds to acknowledge it.
inline constexpr uint32_t app_register = 1, app_unregister = 0;

} // namespace vireo
