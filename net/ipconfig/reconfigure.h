#pragma once

// Putting the values of a session into force: address, name and gateway of the interface. The manager's task
// does this between the system manager's stop and start, when no service uses the network.

#include "datastore/tm.h"

#include <cstdint>

namespace vireo {

int doReconfig(TmSession session); // the session's address, mask, name and gateway; 0, or negative
int changeToAuto();                // takes the address away
int testAndSetHostName(TmSession session);
int testAndSetGateWay(TmSession session); // a gateway that cannot be reached is replaced by the address itself

int ifConfigSetIPv4Proto(bool on);
int ifConfigSetIpAddr(uint32_t address, uint32_t mask); // 0, or 0x80000000
int ifConfigSetDefaultGwy(uint32_t gateway, uint32_t old_gateway);

} // namespace vireo
