#include "policy/policy.h"
#include "policy/services.h"

namespace vireo {

namespace {

struct BuiltInService {
    const char* name;
    uint32_t protocol, role;
    PmPorts local, remote;
    uint32_t categories;
};

constexpr PmPorts none{}, any{pm_any_port, 0, 0};
constexpr PmPorts one(uint32_t port_or_message) {
    return {pm_single_port, port_or_message, 0};
}

constexpr BuiltInService services[] = {
    {"IGMPv2", pm_igmp, pm_server, none, none, pm_discovery_service},
    {"ICMPv4", pm_icmp, pm_server, none, none, pm_every_service},
    {"ICMPv4", pm_icmp, pm_server, one(0), none, pm_discovery_service},
    {"ICMPv4", pm_icmp, pm_server, one(8), none, pm_discovery_service},
    {"DNS", pm_udp, pm_client, any, one(53), pm_every_service},
    {"DNS", pm_tcp, pm_client, any, one(53), pm_every_service},
    {"SNMP", pm_udp, pm_server, one(161), any, pm_management_service},
    {"SNMP Traps", pm_udp, pm_client, one(30000), any, pm_management_service},
    {"ICMPv6", pm_icmpv6, pm_server, none, none, pm_every_service},
    {"ICMPv6", pm_icmpv6, pm_server, one(128), none, pm_discovery_service},
    {"ICMPv6", pm_icmpv6, pm_server, one(129), none, pm_discovery_service},
    {"DHCPv4/BOOTP", pm_udp, pm_client, any, one(67), pm_every_service},
    {"DHCPv6", pm_udp, pm_client, any, one(547), pm_every_service},
    {"TFTP", pm_udp, pm_client, any, one(69), pm_management_service},
};

} // namespace

int registerBuiltInServices() {
    int result = 0;
    for (const BuiltInService& it : services) {
        PmService service;
        pmSetService(&service, it.role, it.name, it.protocol, it.remote.kind, it.remote.low, it.remote.high,
                     it.local.kind, it.local.low, it.local.high, pm_free, pm_of_device, it.categories);
        const int answer = pmRegisterService(&service);
        if (answer != 0 && answer != pm_merged) result = -1;
    }
    return result;
}

} // namespace vireo
