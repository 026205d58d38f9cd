#include "policy/validators.h"

#include "net/sockets/address_text.h"
#include "platform/errors.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace vireo {

namespace {

int answer(int errors) {
    return errors == 0 ? 0 : fail(errors);
}

template<class Record>
Record copyOf(const void* value) { // it may lie anywhere in memory
    Record record;
    std::memcpy(&record, value, sizeof record);
    return record;
}

bool isOneOf(uint32_t value, std::initializer_list<uint32_t> values) {
    return std::find(values.begin(), values.end(), value) != values.end();
}

// ------------------------------------------------------------------------------------------------------------ names

int checkName(const char* name) {
    const size_t length = strnlen(name, sizeof PmService::name);
    if (length == 0) return 0;
    const bool is_printable = std::all_of(name, name + length, [](char c) { return c >= ' ' && c <= '~'; });
    const bool sound = length < sizeof PmService::name && is_printable && name[0] != ' ' &&
                       name[length - 1] != ' ' && !std::strstr(name, "  ");
    return sound ? 0 : pm_error_name;
}

// --------------------------------------------------------------------------------------------------------- services

bool isMessageType(uint32_t protocol, uint32_t type, bool is_high_level) {
    if (protocol == pm_icmp || is_high_level) return type < 256;
    return type <= 4 || (type >= 128 && type <= 136) || type == 143;
}

int checkPorts(const PmPorts& ports, uint32_t protocol, bool is_high_level) {
    constexpr uint32_t highest = 65535;
    switch (ports.kind) {
    case pm_single_port:
        if (protocol == pm_icmp || protocol == pm_icmpv6)
            return ports.high == 0 && isMessageType(protocol, ports.low, is_high_level) ? 0
                                                                                        : pm_error_message_type;
        return ports.low >= 1 && ports.low <= highest && ports.high == 0 ? 0 : pm_error_port;
    case pm_port_range:
        return ports.low != 0 && ports.high <= highest && ports.low < ports.high ? 0 : pm_error_port_range;
    case pm_any_port:
        return ports.low == 0 && (ports.high == 0 || ports.high == highest) ? 0 : pm_error_port_range;
    case pm_no_port:
        return ports.low == 0 && ports.high == 0 ? 0 : pm_error_port_range;
    default:
        return pm_error_value;
    }
}

// -------------------------------------------------------------------------------------------------------- addresses

struct IpText {
    int family = -1;
    uint8_t bytes[16] = {};
    explicit IpText(const char* text) : family(pmGetIpVersion(text)) {
        if (family != -1) inet_pton(family, text, bytes);
    }
};

constexpr char last_ipv6[] = "FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF";

bool isPrefixLength(const char* text, long longest) {
    char* end;
    const long length = std::strtol(text, &end, 10);
    return *text >= '0' && *text <= '9' && *end == 0 && length >= 1 && length <= longest;
}

bool isText(const char (&field)[sizeof PmIpId::first]) {
    return strnlen(field, sizeof field) < sizeof field;
}

int checkIpId(const PmIpId& id) {
    if (id.kind > pm_no_address) return pm_error_value;
    if (!isText(id.first) || !isText(id.second)) return pm_error_address;
    const bool second_is_zero = !std::strcmp(id.second, "0");
    if (id.kind == pm_no_address) return !std::strcmp(id.first, "0") && second_is_zero ? 0 : pm_error_reference;

    const int family = id.kind <= pm_all_ipv4 ? family_ipv4 : family_ipv6;
    const IpText first(id.first), second(id.second);
    int errors = first.family == -1 ? pm_error_address : first.family != family ? pm_error_family : 0;
    const auto isWhole = [&id](const char* from, const char* to) {
        return !std::strcmp(id.first, from) && !std::strcmp(id.second, to);
    };
    switch (id.kind) {
    case pm_ipv4_address:
    case pm_ipv6_address:
        return second_is_zero ? errors : errors | pm_error_address;
    case pm_ipv4_prefix:
        return isPrefixLength(id.second, 31) ? errors : errors | pm_error_prefix;
    case pm_ipv6_prefix:
        return isPrefixLength(id.second, 127) ? errors : errors | pm_error_prefix;
    case pm_all_ipv4:
        return isWhole("0.0.0.0", "255.255.255.255") ? errors : errors | pm_error_address_range;
    case pm_all_ipv6:
        return isWhole("::", last_ipv6) ? errors : errors | pm_error_address_range;
    default:
        if (second.family != family || std::memcmp(first.bytes, second.bytes, sizeof first.bytes) >= 0)
            errors |= pm_error_address_range;
        return errors;
    }
}

int familyOf(const PmIpId& id) {
    return id.kind == pm_no_address ? -1 : id.kind <= pm_all_ipv4 ? family_ipv4 : family_ipv6;
}

bool isSingle(const PmIpId& id) {
    return id.kind == pm_ipv4_address || id.kind == pm_ipv6_address;
}

bool isTemplateWord(uint32_t word, uint32_t highest, std::initializer_list<uint32_t> unused) {
    return word == pm_free_row || word == pm_user_defined ||
           (word >= 1 && word <= highest && !isOneOf(word, unused));
}

} // namespace

int pmGetIpVersion(const char* address) {
    uint8_t bytes[16];
    for (const int family : {family_ipv4, family_ipv6})
        if (inet_pton(family, address, bytes) == 1) return family;
    return -1;
}

int validatePmName(Key, const void* name) {
    return answer(name ? checkName(static_cast<const char*>(name)) : pm_error_incomplete);
}

int validatePmIpId(Key, const void* id) {
    return answer(checkIpId(copyOf<PmIpId>(id)));
}

int validatePmIdPolicy(Key, const void* value) {
    const auto row = copyOf<PmIdPolicy>(value);
    int errors = checkName(row.name) | checkIpId(row.local) | checkIpId(row.remote);
    if (!isTemplateWord(row.word, 0x80, {0x20, 0x40})) errors |= pm_error_value;
    if (errors == 0 && isSingle(row.local) && isSingle(row.remote)) {
        const IpText local(row.local.first), remote(row.remote.first);
        if (local.family == remote.family && !std::memcmp(local.bytes, remote.bytes, sizeof local.bytes))
            errors |= pm_error_same_address;
    }
    if (familyOf(row.local) != familyOf(row.remote)) errors |= pm_error_family;
    const bool is_free = row.word == pm_free_row && familyOf(row.local) == -1 && familyOf(row.remote) == -1;
    if (!row.name[0] && !is_free) errors |= pm_error_incomplete;
    if (row.name[0] && row.word == pm_free_row) errors |= pm_error_same_address;
    return answer(errors);
}

int validatePmService(Key key, const void* value) {
    const auto service = copyOf<PmService>(value);
    const bool is_high_level = key == key_high_services;
    int errors = checkName(service.name) | checkPorts(service.local, service.protocol, is_high_level) |
                 checkPorts(service.remote, service.protocol, is_high_level);
    constexpr uint32_t unused_categories = 0xCFFF0600;
    if (!isOneOf(service.protocol, {pm_any_protocol, pm_icmp, pm_igmp, pm_tcp, pm_udp, pm_icmpv6}) ||
        service.role > pm_no_role || service.status > pm_in_use || service.origin > pm_of_web_services ||
        (service.categories & unused_categories))
        errors |= pm_error_value;
    const bool has_ports = service.local.kind != pm_no_port || service.remote.kind != pm_no_port;
    if (has_ports && (!service.name[0] || service.origin == pm_no_origin || service.status == pm_free ||
                      (service.categories & pm_free_row)))
        errors |= pm_error_incomplete;
    if (!has_ports && isOneOf(service.protocol, {pm_tcp, pm_udp})) errors |= pm_error_no_ports;
    return answer(errors);
}

int validatePmServicePolicy(Key, const void* value) {
    constexpr uint32_t all_services = 1;
    const auto row = copyOf<PmServicePolicy>(value);
    int errors = checkName(row.name);
    if (!isTemplateWord(row.word, 0x8000, {0x200, 0x400})) errors |= pm_error_value;
    bool has_members = false;
    for (const int member : row.members) {
        if (member == pm_none) continue;
        has_members = true;
        if (member < 0 || member >= pm_service_rows) errors |= pm_error_value;
    }
    if ((row.word == all_services && has_members) || (row.filling == pm_none) == has_members)
        errors |= pm_error_reference;
    if (!row.name[0] && (has_members || row.word != pm_free_row)) errors |= pm_error_incomplete;
    if (row.name[0] && ((!has_members && row.word != all_services) || row.word == pm_free_row))
        errors |= pm_error_no_members;
    return answer(errors);
}

int validatePmRule(Key key, const void* value) {
    const auto rule = copyOf<PmRule>(value);
    if (rule == free_rule) return 0;
    const bool is_high_level = key == key_high_rules;
    const bool is_default = rule.kind == 1 || rule.kind == 2;
    const int templates = is_high_level ? pm_high_rows : pm_address_template_rows;
    int errors = 0;
    if ((!is_default && rule.kind != pm_user_defined && rule.kind != pm_free_row) || rule.action > pm_drop ||
        rule.state > pm_free_state || is_high_level != (rule.order > highest_user_order))
        errors |= pm_error_value;
    if (rule.addresses != pm_none && (rule.addresses < 0 || rule.addresses >= templates))
        errors |= pm_error_reference;
    if (rule.services != pm_none && (rule.services < 0 || rule.services >= pm_service_template_rows))
        errors |= pm_error_reference;
    if ((rule.spare == pm_none) == (rule.action == pm_protect)) errors |= pm_error_reference;
    if (rule.action == pm_unused) errors |= pm_error_reference; // it is not the free row
    const bool names_rows = rule.addresses != pm_none || rule.services != pm_none || rule.spare != pm_none;
    if (is_default &&
        ((rule.action != pm_allow && rule.action != pm_drop) || rule.state == pm_inactive || names_rows))
        errors |= pm_error_reference;
    if (!is_default && (!names_rows || rule.action == pm_unused)) errors |= pm_error_empty_rule;
    return answer(errors);
}

template<uint32_t most>
static int validateUpTo(const void* value) {
    return answer(copyOf<uint32_t>(value) <= most ? 0 : pm_error_value);
}

int validatePmBool(Key, const void* word) {
    return validateUpTo<1>(word);
}

int pmGetOneErrorCode(int errors) {
    constexpr int class_bits = int(0xFF000000), general = 0x01000000, first_detail = 0x80;
    if (errors == -1) return -1;
    const int error_class = errors & class_bits;
    int details = errors & ~class_bits;
    if (error_class == general) return general | (details & -details);
    details &= ~(first_detail - 1);
    return (error_class & ~general) | (details & -details);
}

} // namespace vireo
