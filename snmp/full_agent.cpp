#include "snmp/full_agent.h"

#include "kits/snmp/security_mibs.h"
#include "snmp/agent.h"
#include "snmp/dot1x_mib.h"
#include "snmp/lpd_mib.h"
#include "snmp/mib2.h"
#include "snmp/other_services.h"
#include "snmp/port_monitor_mib.h"
#include "snmp/printer_proxy.h"
#include "snmp/private_mib.h"
#include "snmp/traps.h"
#include "snmp/users.h"

namespace vireo {

int snmpInit() {
    snmp_services.follow_printer = followPrinter;
    AgentParts parts = commonParts();
    parts.mibs.insert(parts.mibs.end(), {&port_monitor_mib, &lpd_mib, &appletalk_port_mib,
                                         &trap_destinations_mib, &inet_traps_mib});
    parts.engine_mibs.insert(parts.engine_mibs.end(),
                             {&snmp::snmp_framework_mib, &snmp::snmp_mpd_mib, &snmp::snmp_target_mib,
                              &snmp::snmp_notification_mib, &snmp::snmp_usm_mib, &snmp::snmp_vacm_mib});
    parts.transports.insert(parts.transports.end(),
                            {&ipv4_notifications[0], &ipv6_transports[0], &ipv6_transports[1], &ipx_transport,
                             &appletalk_transport, &llc_transport});
    parts.mibs.insert(parts.mibs.end(), {&pae_port_mib, &supplicant_config_mib, &supplicant_stats_mib});
    parts.start = startTraps;
    parts.informAnswered = informReply;
    const int result = initialiseAgent(std::move(parts));
    return createTrapDestinations() | startVersion3() | result;
}

int snmpActv() {
    return startAgent();
}

} // namespace vireo
