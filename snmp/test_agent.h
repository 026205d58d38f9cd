#pragma once

// For tests: the agent on a card with a network but without a printer. Notifications and data store must run already.

#include "net/ipconfig/host_access.h"
#include "settings/snmp.h"
#include "snmp/agent.h"
#include "snmp/full_agent.h"
#include "startup/card_identity.h"
#include "tests/support/network/ip_manager.h"

namespace vireo {

inline int prepareAgent() {
    static AnyAddress stack;
    WirePort::start();
    bindIpStack(&stack);
    prepareIpManager("test");
    dmKeepUint32(key_ipv6_state, 0);
    dmKeepUint32(key_driver_restarts, 0);
    dmKeepUint32(key_link_state, link_down);
    dmKeepStruct(key_port_factory_address, test_station, mac_length);
    dmKeepUint32(cKeyVrInitComplete, 1);
    vireoAclInit();
    return startIpManager() == 0 ? snmpInit() : -1;
}

} // namespace vireo
