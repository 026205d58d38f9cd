#include "policy/records.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace vireo {

const PmService& pmGetDefaultService() {
    static const PmService row{.name = "", .role = pm_no_role, .categories = pm_free_row};
    return row;
}

const PmIpId& pmGetDefaultIpId() {
    static const PmIpId id{pm_no_address, "0", "0"};
    return id;
}

const PmIdPolicy& freeAddressTemplate() {
    static const PmIdPolicy row{pm_free_row, "", pmGetDefaultIpId(), pmGetDefaultIpId()};
    return row;
}

const PmServicePolicy& freeServiceTemplate() {
    static const PmServicePolicy row = [] {
        PmServicePolicy free{.filling = pm_none, .word = pm_free_row};
        std::fill(std::begin(free.members), std::end(free.members), pm_none);
        return free;
    }();
    return row;
}

// ------------------------------------------------------------------------------------------------------- services

static bool hasPorts(uint32_t protocol) {
    return protocol != pm_icmp && protocol != pm_icmpv6 && protocol != pm_igmp;
}

static PmPorts portsOf(uint32_t low, uint32_t high) {
    return low < high ? PmPorts{pm_port_range, low, high} : PmPorts{pm_single_port, low, 0};
}

PmService* pmSetService(PmService* service, uint32_t role, const char* name, uint32_t protocol,
                        uint32_t remote_kind, uint32_t remote_low, uint32_t remote_high, uint32_t local_kind,
                        uint32_t local_low, uint32_t local_high, uint32_t status, uint32_t origin,
                        uint32_t categories) {
    if (!service) return nullptr;
    *service = {.protocol = protocol,
                .role = role,
                .local = {local_kind, local_low, local_high},
                .remote = {remote_kind, remote_low, remote_high},
                .status = status,
                .origin = origin,
                .categories = categories};
    if (name) std::strncpy(service->name, name, sizeof service->name - 1);
    return service;
}

PmService* pmSetWellKnownService(PmService* service, const char* name, bool is_server, bool port_is_local,
                                 uint32_t low, uint32_t high, uint32_t protocol, uint32_t origin,
                                 uint32_t categories) {
    const PmPorts given = portsOf(low, high), any{pm_any_port, 0, 0};
    pmSetService(service, is_server ? pm_server : pm_client, name, protocol, 0, 0, 0, 0, 0, 0, pm_free, origin,
                 categories | pm_every_service);
    if (service && hasPorts(protocol)) {
        service->local = port_is_local ? given : any;
        service->remote = port_is_local ? any : given;
    }
    return service;
}

PmService* pmSetSimpleService(PmService* service, const char* name, uint32_t role, uint32_t low, uint32_t high,
                              uint32_t protocol, uint32_t origin, uint32_t categories) {
    const bool is_server = role != pm_client;
    return pmSetWellKnownService(service, name, is_server, is_server, low, high, protocol, origin, categories);
}

PmService* pmUpdateXdmService(PmService* service) {
    if (!service) return nullptr;
    service->status = pm_free;
    service->origin = pm_of_web_services;
    service->categories = pm_user_defined | pm_every_service;
    return service;
}

} // namespace vireo
