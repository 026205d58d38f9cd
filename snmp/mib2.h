#pragma once

// MIB-II: the device, its interfaces, its addresses and connections, and the agent's own counters.

#include "kits/snmp/tree.h"
#include "snmp/mib_object.h"

#include <string>

namespace vireo {

extern const ObjectMib system_mib, interfaces_mib, ip_mib, icmp_mib, tcp_mib, udp_mib, snmp_group_mib;
extern const snmp::Mib interfaces_table_mib, interface_extensions_mib, old_neighbours_mib, addresses_mib,
    tcp_connections_mib, udp_listeners_mib;

std::string describeCard(); // what ifDescr says of the port; sysDescr adds the date of the firmware

} // namespace vireo
