#pragma once

// Brings the network up at start-up: first the stack itself, later the one Ethernet driver and the protocols
// above it.

#include "net/drivers/end.h"

namespace vireo {

extern int g_endLoad;            // 1 when the board has the UMAC controller
extern int installedDriverIndex; // row of the driver table that is being loaded

enum class NetworkKind {
    full,
    lite // IPv4 only, and no sockets beside it
};
int usrNetInit(NetworkKind kind = NetworkKind::full);        // component 4: always 0
int usrFacilitiesInit(NetworkKind kind = NetworkKind::full); // component 6: always 0
NetworkKind networkKind();                                   // as component 4 was told

int ftpTransientFatal(int reply); // 1 for a reply after which trying again makes no sense

} // namespace vireo
