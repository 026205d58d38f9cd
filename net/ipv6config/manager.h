#pragma once

// The IPv6 configuration manager owns the IPv6 addresses of the print server: the link-local one, those that routers make, one
// from a DHCPv6 server and one set by hand. It keeps them in a table for others to read (settings/ipv6.h), decides when DHCPv6
// runs, and tells the services when IPv6 may be used.
//
// The stack tells it what becomes of addresses and routers; the system manager leads it through changes that concern IPv4, too.

namespace vireo {

int vireo_ipv6MgrInit(); // start-up only: creates the keys
int vireo_ipv6MgrActv(); // starts the task "loamIPv6MGR"

void ipv6MgrShow(); // for the console: the addresses, DHCPv6, and who is waited for

} // namespace vireo
