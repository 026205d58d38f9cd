// The firewall's lists: which services are open, and the rules in force. They are as long as they are.

#include "page/sections.h"

#include "datastore/dm.h"
#include "policy/policy_tables.h"
#include "texts/utf8.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>

namespace vireo {

namespace {

constexpr int most_lines = 256;

bool inForce() {
    return dmGetUint32D(key_policy_state, 0) == 1 && !dmGetUint32D(key_policy_failed, 0);
}

// ------------------------------------------------------------------------------------------------------------ services

std::string protocolName(uint32_t protocol) {
    constexpr struct {
        uint32_t protocol;
        const char* name;
    } names[] = {{pm_any_protocol, "ANY"}, {pm_icmp, "ICMP"}, {pm_igmp, "IGMP"}, {pm_tcp, "TCP"},
                 {pm_udp, "UDP"},          {50, "ESP"},       {51, "AH"},        {pm_icmpv6, "ICMP6"}};
    for (const auto& row : names)
        if (row.protocol == protocol) return row.name;
    return std::to_string(protocol);
}

std::string portRange(const PmPorts& ports) {
    if (ports.kind == pm_any_port || ports.kind == pm_no_port) return "ANY";
    const std::string low = std::to_string(ports.low);
    return ports.kind == pm_port_range ? low + " - " + std::to_string(ports.high) : low;
}

// Each text in its column, at least one blank apart.
std::string columns(const std::array<std::string, 4>& texts, const std::array<int, 4>& widths) {
    std::string line;
    for (size_t i = 0; i < texts.size(); ++i)
        line += texts[i] + std::string(size_t(std::max(1, widths[i] - nlsUtf8_CharCount(texts[i]))), ' ');
    return line;
}

std::array<std::string, 4> words(std::string_view text) {
    std::array<std::string, 4> result;
    for (std::string& word : result) {
        const size_t end = std::min(text.find(' '), text.size());
        word = text.substr(0, end);
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return result;
}

void sectionNetworkServices(SectionText& lines) {
    if (!inForce()) return lines.addText(lines.string(text_disabled));
    constexpr std::array widths{8, 13, 17, 6};
    constexpr PmOrder order[] = {by_role, by_protocol, by_local_port, by_remote_port};
    std::vector<PmService> services = pmGetServiceOrderedList(key_registered_services, by_nothing);
    std::erase_if(services, [](const PmService& service) { return service.status != pm_in_use; });
    std::sort(services.begin(), services.end(), [&](const PmService& a, const PmService& b) {
        for (const PmOrder by : order)
            if (const int difference = pmServiceCompare(a, b, by)) return difference < 0;
        return false;
    });
    const char* secure = pmAreAllServicesSecure(0) ? "S" : "U";
    lines.addText(columns(words(lines.string(text_service_columns)), widths));
    lines.blank();
    for (const PmService& service : services)
        lines.addText(columns({service.role == pm_client ? "R" : "L", protocolName(service.protocol),
                               portRange(service.role == pm_client ? service.remote : service.local), secure},
                              widths));
}

// --------------------------------------------------------------------------------------------------------------- rules

// --------------------------------------------------------------------------------------------------------- the firewall

void sectionMulticastRules(SectionText& lines) {
    constexpr struct {
        int label;
        PassThrough service;
    } rows[] = {{text_service_ntp, pass_ntp},
                {text_service_dhcpv4, pass_dhcpv4},
                {text_service_dhcpv6, pass_dhcpv6},
                {text_service_slp, pass_slp},
                {text_service_mdns, pass_bonjour},
                {text_service_icmpv4, pass_icmpv4},
                {text_service_icmpv6, pass_icmpv6},
                {text_service_igmpv2, pass_igmp},
                {text_service_ws_discovery, pass_ws_discovery}};
    for (const auto& row : rows)
        lines.add(row.label, lines.enabled(pmIsXcastServiceEnabled(row.service) == 1));
}

std::vector<PmRule> activeRules() {
    std::vector<PmRule> rules;
    for (int row = 0; row < pm_rule_rows; ++row) {
        PmRule rule;
        if (dmGetStruct(key_policy_rules, &rule, row) >= 0 && rule.state == pm_active &&
            rule.kind != pm_free_row)
            rules.push_back(rule);
    }
    std::stable_sort(rules.begin(), rules.end(),
                     [](const PmRule& a, const PmRule& b) { return a.order > b.order; });
    return rules;
}
bool isDefault(const PmRule& rule) {
    return rule.kind != pm_user_defined;
}
const char* actionName(const PmRule& rule) {
    return rule.action == pm_allow || rule.action == pm_protect ? "ALLOW" : "DROP";
}

void sectionIPsecRules(SectionText& lines) {
    const std::vector<PmRule> rules = activeRules();
    const auto count = [&](const char* action) {
        return std::to_string(std::count_if(rules.begin(), rules.end(), [&](const PmRule& rule) {
            return !isDefault(rule) && std::strcmp(actionName(rule), action) == 0;
        }));
    };
    const auto last = std::find_if(rules.begin(), rules.end(), isDefault);
    lines.addLine("Firewall", dmGetUint32D(key_policy_failed, 0)
                                  ? lines.string(text_failed)
                                  : lines.enabled(dmGetUint32D(key_policy_state, 0)));
    lines.addLine("Allow", count("ALLOW"));
    lines.addLine("DROP", count("DROP"));
    lines.addLine("Default", last == rules.end() ? "DROP" : actionName(*last));
    lines.addLine("Failsafe", lines.enabled(dmGetUint32D(key_fail_safe, 0)));
}

std::string addressRange(const PmIpId& id) {
    switch (id.kind) {
    case pm_ipv4_address:
    case pm_ipv6_address:
        return id.first;
    case pm_ipv4_range:
    case pm_ipv6_range:
        return std::string(id.first) + " - " + id.second;
    case pm_ipv4_prefix:
    case pm_ipv6_prefix:
        return std::string(id.first) + "/" + id.second;
    case pm_all_ipv4:
        return "IPv4";
    case pm_all_ipv6:
        return "IPv6";
    default:
        return "ANY";
    }
}

void sectionIPsecActiveRules(SectionText& lines) {
    if (!inForce()) return lines.addText(lines.string(text_disabled));
    for (const PmRule& rule : activeRules()) {
        char text[60];
        std::snprintf(text, sizeof text, "Rule Prec: %-10u Action: %s", rule.order, actionName(rule));
        lines.addText(text);
        PmIdPolicy addresses;
        if (rule.addresses < 0 || dmGetStruct(key_address_templates, &addresses, rule.addresses) < 0) continue;
        lines.addText("  Local:  " + addressRange(addresses.local));
        lines.addText("  Remote: " + addressRange(addresses.remote));
    }
}

} // namespace

const PageSection section_multicast{text_multicast_services, sectionMulticastRules, 10},
    section_firewall{text_firewall_rules, sectionIPsecRules, 10},
    section_services{text_network_services, sectionNetworkServices, most_lines, true},
    section_active_rules{text_active_rules, sectionIPsecActiveRules, most_lines, true};

} // namespace vireo
