// From the stored policy to the rules of the firewall.

#include "net/sockets/address_text.h"
#include "platform/bytes.h"
#include "policy/firewall.h"
#include "policy/policy.h"
#include "policy/policy_tables.h"
#include "policy/predefined.h"
#include "policy/rows.h"

#include <algorithm>

namespace vireo {

namespace {

// The tables of one level
struct Level {
    Key rules, addresses, service_templates, services;
};
constexpr Level configured{key_policy_rules, key_address_templates, key_service_templates, key_ipsec_services};
constexpr Level built_in{key_high_rules, key_high_address_templates, key_high_service_templates,
                         key_high_services};

// ---------------------------------------------------------------------------------------------------------- addresses

IpNumber number(const char* text, bool is_ipv6) {
    uint8_t bytes[16] = {};
    inet_pton(is_ipv6 ? family_ipv6 : family_ipv4, text, bytes);
    IpNumber value = 0;
    for (int i = 0; i < (is_ipv6 ? 16 : 4); ++i)
        value = value << 8 | bytes[i];
    return value;
}

AddressSpan spanOf(const PmIpId& id, bool is_ipv6) {
    const IpNumber first = number(id.first, is_ipv6);
    switch (id.kind) {
    case pm_ipv4_address:
    case pm_ipv6_address:
        return {first, first};
    case pm_ipv4_prefix:
    case pm_ipv6_prefix: {
        const IpNumber hosts = (IpNumber{1} << ((is_ipv6 ? 128 : 32) - std::atoi(id.second))) - 1;
        return {first & ~hosts, first | hosts};
    }
    default:
        return {first, number(id.second, is_ipv6)};
    }
}

// "All" takes a row for each family, but a rule that names one of them still means all.
std::optional<AddressPair> loadAddresses(const Level& level, int row) {
    PmIdPolicy stored;
    if (!readRow(0, level.addresses, row, &stored) || stored.local.kind == pm_no_address) return AddressPair{};
    if (stored.word == all_addresses) return {};
    const bool is_ipv6 = stored.local.kind >= pm_ipv6_address;
    return AddressPair{is_ipv6, spanOf(stored.local, is_ipv6), spanOf(stored.remote, is_ipv6)};
}

// ----------------------------------------------------------------------------------------------------------- services

PortSpan spanOf(const PmPorts& ports) {
    const auto narrow = [](uint32_t port) { return static_cast<uint16_t>(port); };
    switch (ports.kind) {
    case pm_single_port:
        return {narrow(ports.low), narrow(ports.low)};
    case pm_port_range:
        return {narrow(ports.low), narrow(ports.high)};
    default:
        return {};
    }
}

// Clients that don't leave their port to the stack, and the ports of their servers.
constexpr struct {
    uint16_t server, client;
} fixed_ports[] = {{53, 53},   {67, 68},   {68, 68},
                   {123, 123}, {137, 137}, {137, 11137}, // the printer's own
                   {427, 427}, {547, 546}, {5353, 5353}};

// A client hears its servers at ports for clients only. Otherwise whoever sends from a server's port would reach every service of
// the card.
void addClient(uint8_t protocol, PortSpan servers, std::vector<ServicePorts>* services) {
    constexpr uint16_t tftp_port = 69; // its server takes another one for each file
    constexpr PortSpan own{ports_for_clients.first, ports_for_clients.last}, any;
    services->push_back({protocol, own, servers});
    if (protocol == pm_tcp) return;
    if (servers.has(tftp_port)) services->push_back({pm_udp, own, any});
    for (const auto& [server, client] : fixed_ports)
        if (servers.has(server)) services->push_back({pm_udp, {client, client}, {server, server}});
}

// A client of any port; but any protocol from anywhere to anywhere is simply everything.
bool isClient(const PmService& service) {
    return service.role == pm_client && service.local.kind == pm_any_port &&
           (service.protocol != pm_any_protocol || service.remote.kind != pm_any_port);
}

// Those that were stored, and of a predefined template all that are registered now: services come and go.
std::vector<PmService> membersOf(const Level& level, int row) {
    std::vector<PmService> members;
    PmServicePolicy stored;
    PmService service;
    if (!readRow(0, level.service_templates, row, &stored)) return members;
    for (const int member : stored.members)
        if (member != pm_none && readRow(0, level.services, member, &service) && service.name[0])
            members.push_back(service);
    const uint32_t category = categoriesOf(stored.word);
    for (int next = 0; (next = pmGetServiceIndexByPolicyMap(0, key_registered_services, category, next)) >= 0;
         ++next)
        if (readRow(0, key_registered_services, next, &service)) members.push_back(service);
    return members;
}

std::vector<ServicePorts> loadServices(const Level& level, int row, bool allows) {
    std::vector<ServicePorts> services;
    for (const PmService& service : membersOf(level, row)) {
        const auto protocol = uint8_t(service.protocol);
        if (allows && isClient(service))
            addClient(protocol, spanOf(service.remote), &services);
        else
            services.push_back({protocol, spanOf(service.local), spanOf(service.remote)});
    }
    return services;
}

FilterRule loadRule(const Level& level, const PmRule& stored) {
    FilterRule rule{.allows = stored.action == pm_allow};
    if (stored.addresses != pm_none) rule.addresses = loadAddresses(level, stored.addresses);
    if (stored.services != pm_none) rule.services = loadServices(level, stored.services, rule.allows);
    return rule;
}

// -------------------------------------------------------------------------------------------------------------- rules

std::vector<PmRule> activeRules(const Level& level) {
    std::vector<PmRule> active;
    for (int row = 0; row < dmNumObjects(level.rules); ++row) {
        PmRule rule;
        if (readRow(0, level.rules, row, &rule) && rule.action != pm_unused && rule.state == pm_active)
            active.push_back(rule);
    }
    std::sort(active.begin(), active.end(), [](const PmRule& a, const PmRule& b) { return a.order > b.order; });
    return active;
}

std::unique_ptr<PacketFilter> loadFilter() {
    constexpr int last_built_in = pm_high_rows - 1;
    auto filter = std::make_unique<PacketFilter>();
    for (const PmRule& rule : activeRules(built_in)) {
        const auto number = int(rule.order - highest_user_order - 1);
        if (number >= 0 && number <= last_built_in)
            filter->setRule(last_built_in - number, loadRule(built_in, rule));
    }
    int next = pm_high_rows;
    for (const PmRule& rule : activeRules(configured)) {
        const bool is_default = rule.kind == 1 || rule.kind == 2;
        filter->setRule(is_default ? PacketFilter::slots - int(rule.kind) : next++, loadRule(configured, rule));
    }
    return filter;
}

} // namespace

bool ztFirewallReconfig() {
    uint32_t state;
    if (dmGetUint32(key_policy_state, &state) < 0) return false;
    setPacketFilter(state == 1 ? loadFilter() : nullptr);
    return true;
}

} // namespace vireo
