#pragma once

// The settings of the IPv6 configuration.

namespace vireo {

int create_ipv6_keys();            // start-up only
void ipv6TransMgrRegDataObjects(); // how sessions check them

} // namespace vireo
