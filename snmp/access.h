#pragma once

// Who may ask what: the communities of versions 1 and 2c, the host access list, and the versions that are switched on.

#include "datastore/tm.h"
#include "kits/snmp/packet.h"

#include <string>

namespace vireo {

bool admitsCommunity(const snmp::Packet& packet); // of version 1 and 2c
bool admitsSender(const snmp::Packet& packet);    // of version 3

bool acceptsOldVersions(); // also for what the agent sends
bool acceptsVersion3();

// Whoever knows the community of the manual can change all settings, the administrator's password too.
bool isOpenToDefaultCommunity(SessionValues& values);

std::string setCommunity(); // the real names
std::string getCommunity();

} // namespace vireo
