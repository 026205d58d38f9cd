#pragma once

// The services that firewall rules can name, as the policy keeps them. A service of the device makes itself known with one call
// (net/sockets/service_ports.h), which a product without a firewall has, too; the calls here are for those who work with the policy.

#include "net/sockets/service_ports.h"

namespace vireo {

enum PmPortKind : uint32_t { pm_no_port = 0, pm_any_port = 1, pm_single_port = 2, pm_port_range = 3 };
enum PmOrigin : uint32_t {
    pm_no_origin = 0,
    pm_of_user = 1,
    pm_of_printer = 3, // behind the device
    pm_of_device = 4,
    pm_of_web_services = 5
};
enum PmStatus : uint32_t { pm_free = 0, pm_for_template = 1, pm_registered = 2, pm_in_use = 3 };

struct PmPorts {
    uint32_t kind, low, high; // a single port has high 0. For ICMP a single "port" is the message type
    bool operator==(const PmPorts&) const = default;
};

struct PmService {
    char name[80]; // empty in a free row
    uint32_t protocol, role;
    PmPorts local, remote;
    uint32_t status, origin, categories;
};
static_assert(sizeof(PmService) == 124);

// These fill in a record and return it; null when it is null. A name is cut to 79 characters. The ports are the device's own for
// a server, and its peers' for a client.
PmService* pmSetSimpleService(PmService* service, const char* name, uint32_t role, uint32_t low, uint32_t high,
                              uint32_t protocol, uint32_t origin, uint32_t categories);
PmService* pmSetService(PmService* service, uint32_t role, const char* name, uint32_t protocol,
                        uint32_t remote_kind, uint32_t remote_low, uint32_t remote_high, uint32_t local_kind,
                        uint32_t local_low, uint32_t local_high, uint32_t status, uint32_t origin,
                        uint32_t categories);
PmService* pmSetWellKnownService(PmService* service, const char* name, bool is_server, bool port_is_local,
                                 uint32_t low, uint32_t high, uint32_t protocol, uint32_t origin,
                                 uint32_t categories);
PmService* pmUpdateXdmService(PmService* service); // marks it as entered through web services

inline constexpr int pm_merged = 0x01000001; // with a row that was there: as good as success
inline constexpr int pm_full = 0x01000002;   // the table, or one of the service's categories

// 0, pm_merged, pm_full, or -1 with `errno` pm_error_incomplete or pm_error_value (policy/records.h). The record becomes the row
// as it is registered.
int pmRegisterService(PmService* service);
int pmUnregisterService(const PmService* service); // how many rows went; -1 without a record or a name

} // namespace vireo
