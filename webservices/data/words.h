#pragma once

// How the device's data words what the firewall's records hold in numbers. Of several equal numbers or names the first counts.

#include "datastore/setting_facts.h"

namespace vireo {

inline constexpr ValueName switch_words[] = {{"enabled", 1}, {"disabled", 0}};
inline constexpr ValueName rule_state_words[] = {{"enabled", 0}, {"disabled", 1}, {"none", 2}};
inline constexpr uint32_t default_rule_kind = 4; // of clients; the records have two, 1 and 2
inline constexpr ValueName rule_kind_words[] = {{"custom", 0x20000000},
                                                {"default", default_rule_kind},
                                                {"default", 1},
                                                {"default", 2},
                                                {"none", 0x10000000}};
inline constexpr ValueName action_words[] = {{"allow", 2}, {"drop", 4}, {"ipsec_required", 1}, {"none", 0}};
inline constexpr ValueName address_template_words[] = {
    {"all_ipv4", 2},     {"all_ipv6", 4}, {"non_link_localv6", 0x10}, {"link_localv6", 8},
    {"all_xcast", 0x80}, {"all", 1},      {"none", 0x10000000},       {"custom", 0x20000000}};
inline constexpr ValueName address_words[] = {
    {"ipv4_address", 0}, {"ipv4_address_range", 1}, {"ipv4_address_prefix", 2}, {"all", 3},
    {"ipv6_address", 4}, {"ipv6_address_range", 5}, {"ipv6_address_prefix", 6}, {"all", 7},
    {"all", 8}};
inline constexpr ValueName service_template_words[] = {{"all_services", 1},
                                                       {"all_orvane_print_services", 2},
                                                       {"all_orvane_management_services", 4},
                                                       {"all_management_services", 0x20},
                                                       {"all_print_services", 0x10},
                                                       {"all_digital_send_services", 0x40},
                                                       {"all_diagnostic_services", 0x80},
                                                       {"all_thirdparty_services", 0x100},
                                                       {"all_legacy_peripheral_services", 8},
                                                       {"all_discovery_services", 0x800},
                                                       {"none", 0x10000000},
                                                       {"custom", 0x20000000}};
inline constexpr ValueName service_words[] = {{"local", 0}, {"remote", 1}, {"none", 2}};
inline constexpr ValueName origin_words[] = {
    {"none", 0}, {"user", 1}, {"peripheral", 2}, {"peripheral_legacy", 3}, {"orvane", 4}, {"xdm", 5}};
inline constexpr ValueName protocol_words[] = {{"TCP", 6},     {"UDP", 17},   {"ICMPv4", 1},
                                               {"ICMPv6", 58}, {"IGMPv2", 2}, {"all", 0}};
inline constexpr ValueName port_words[] = {
    {"none", 0}, {"all_ports", 1}, {"port_range", 3}, {"single_port", 2}};
inline constexpr ValueName pass_through_words[] = {{"DHCPv4", 1}, {"DHCPv6", 2}, {"NTP", 0},
                                                   {"ICMPv4", 5}, {"ICMPv6", 6}, {"IGMPv2", 7},
                                                   {"mDNS", 4},   {"SLP", 3},    {"WS-Discovery", 8}};

using Words = std::span<const ValueName>;

constexpr const ValueName* findWord(Words words, uint32_t value) { // null when there is none
    for (const ValueName& word : words)
        if (word.value == value) return &word;
    return nullptr;
}
constexpr const ValueName* findWord(Words words, std::string_view name) {
    for (const ValueName& word : words)
        if (word.name == name) return &word;
    return nullptr;
}

} // namespace vireo
