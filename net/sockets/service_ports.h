#pragma once

// Each service says which ports it uses, so that administrators can name it in the firewall's rules:
//
//     registerPorts({.name = "LPD", .own = {515}, .category = pm_print_service});
//
// A product without a firewall has nobody who wants to know; nothing happens then.

#include <cstdint>

namespace vireo {

enum PmProtocol : uint32_t {
    pm_any_protocol = 0,
    pm_icmp = 1,
    pm_igmp = 2,
    pm_tcp = 6,
    pm_udp = 17,
    pm_icmpv6 = 58
};
enum PmRole : uint32_t { pm_server = 0, pm_client = 1, pm_no_role = 2 };

// What templates a service belongs to: any of these together
enum PmCategory : uint32_t {
    pm_every_service = 0x1,
    pm_print_service = 0x13,
    pm_management_service = 0x25,
    pm_name_service = 0x9,
    pm_discovery_service = 0x801,
    pm_user_defined = 0x20000000,
    pm_free_row = 0x10000000
};

struct PortRange {
    uint32_t first = 0, last = 0; // 0 and 0: any port; without `last` a single one
};

// The stack gives one of them to a socket that names none.
inline constexpr PortRange ports_for_clients{49152, 65535};

struct UsedPorts {
    const char* name; // as rules call it; several records may share one
    PortRange own = {}, peers = {};
    uint32_t protocol = pm_tcp;
    uint32_t role = pm_server;
    uint32_t category = pm_management_service;
};

// 0, or -1 when there is no room for more.
int registerPorts(const UsedPorts& ports);
int unregisterPorts(const UsedPorts& ports);

// For the firewall: from here on it hears of every service that registers.
struct PortRegistry {
    int (*add)(const UsedPorts&) = nullptr;
    int (*remove)(const UsedPorts&) = nullptr;
};
void setPortRegistry(const PortRegistry& registry);

} // namespace vireo
