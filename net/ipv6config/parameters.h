#pragma once

// The settings of the IPv6 configuration.

#include "datastore/tm.h"

namespace vireo {

int create_ipv6_keys();                               // start-up only
void ipv6TransMgrRegDataObjects();                    // how sessions check them
int checkIpv6Session(TmSession session, int* result); // what they have staged, before its commit

} // namespace vireo
