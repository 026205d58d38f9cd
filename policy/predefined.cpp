#include "policy/predefined.h"

#include "net/address_text.h"
#include "platform/bytes.h"
#include "policy/rows.h"

#include <algorithm>
#include <bit>

namespace vireo {

namespace {

constexpr uint32_t offered_addresses = 0x1F, offered_always = 0x801, offered_with_descriptions = 0x9F1;

constexpr PmIpId every_ipv4{pm_all_ipv4, "0.0.0.0", "255.255.255.255"};
constexpr PmIpId every_ipv6{pm_all_ipv6, "::", "FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF"};
constexpr PmIpId link_local{pm_ipv6_range, "FE80::", "FE80:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF"};
constexpr PmIpId below_link_local{pm_ipv6_range, "::", "FE7F:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF"};
constexpr PmIpId above_link_local{pm_ipv6_range, "FEC0::", "FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF:FFFF"};
constexpr PmIpId ipv4_groups{pm_ipv4_range, "224.0.0.0", "239.255.255.255"};
constexpr PmIpId ipv4_everybody{pm_ipv4_address, "255.255.255.255", "0"};
constexpr PmIpId ipv6_groups{pm_ipv6_prefix, "FF00::", "8"};

struct Pair {
    PmIpId local, remote;
};

std::vector<Pair> multicasts(TmSession session) {
    PmIpId subnet{pm_ipv4_address, "", "0"};
    inet_ntoa_b(pmGetSubnetBcastAddr(session), subnet.first);
    std::vector<Pair> pairs{{ipv4_groups, every_ipv4},
                            {subnet, every_ipv4},
                            {ipv4_everybody, every_ipv4},
                            {ipv6_groups, every_ipv6}};
    for (size_t i = 0; i < 4; ++i)
        pairs.push_back({pairs[i].remote, pairs[i].local});
    return pairs;
}

std::vector<Pair> pairsOf(TmSession session, uint32_t bit) {
    switch (bit) {
    case all_addresses:
        return {{every_ipv4, every_ipv4}, {every_ipv6, every_ipv6}};
    case all_ipv4:
        return {{every_ipv4, every_ipv4}};
    case all_ipv6:
        return {{every_ipv6, every_ipv6}};
    case link_local_ipv6:
        return {{link_local, link_local}};
    case other_ipv6:
        return {{below_link_local, below_link_local},
                {below_link_local, above_link_local},
                {above_link_local, below_link_local},
                {above_link_local, above_link_local}};
    case all_multicasts:
        return multicasts(session);
    default:
        return {};
    }
}

struct Name {
    uint32_t bit;
    const char* text;
};
constexpr Name address_names[] = {
    {all_addresses, "All IP Addresses"},     {all_ipv4, "All IPv4 Addresses"},
    {all_ipv6, "All IPv6 Addresses"},        {link_local_ipv6, "All link local IPv6"},
    {other_ipv6, "All non link local IPv6"}, {all_multicasts, "All Broadcast/Multicast Addresses"},
};
constexpr Name service_names[] = {
    {all_services, "All Services"},
    {category_print, "All Orvane Print Services"},
    {category_management, "All Orvane Management Services"},
    {category_peripheral, "All Printer/MFP Services"},
    {category_newer_print, "All Print Services"},
    {category_newer_management, "All Management Services"},
    {0x40, "All Digital Send Services"},
    {0x80, "All Diagnostic Services"},
    {0x100, "All Third-Party Services"},
    {category_discovery, "All Discovery Services"},
};
// With a printer that describes its services, these name what is left of the older templates.
constexpr Name older_service_names[] = {
    {category_print, "Earlier Orvane Print Services"},
    {category_management, "Earlier Orvane Management Services"},
    {category_peripheral, "Earlier Printer/MFP Services"},
};

template<size_t count>
const char* find(const Name (&names)[count], uint32_t bit) {
    const auto* found = std::find_if(names, names + count, [bit](const Name& name) { return name.bit == bit; });
    return found == names + count ? nullptr : found->text;
}

constexpr uint32_t version_with_descriptions = 0x400;

} // namespace

bool describesServices() {
    return dmGetUint32D(cKeyXip2PeriphVersion, 0) >= version_with_descriptions &&
           dmGetUint32D(cKeyXip2DeviceVersion, 0) >= version_with_descriptions;
}

uint32_t pmGetSubnetBcastAddr(TmSession session) {
    constexpr Key key_ip_address = 0xA0011001, key_subnet_mask = 0xA0011002;
    const auto address = [session](Key key) {
        uint32_t word = 0;
        session ? SessionValues(session).get(key, &word) : dmGetIpAddr(key, &word);
        return hostOrder(word);
    };
    const uint32_t own = address(key_ip_address);
    uint32_t mask = address(key_subnet_mask);
    if (mask == 0) mask = own >> 31 == 0 ? 0xFF000000 : own >> 30 == 2 ? 0xFFFF0000 : 0xFFFFFF00;
    return hostOrder(own | ~mask);
}

std::vector<PmIdPolicy> predefinedAddresses(TmSession session, uint32_t bit) {
    std::vector<PmIdPolicy> rows;
    for (const Pair& pair : pairsOf(session, bit)) {
        PmIdPolicy row{bit, "", pair.local, pair.remote};
        std::strncpy(row.name, find(address_names, bit), sizeof row.name - 1);
        rows.push_back(row);
    }
    return rows;
}

const char* pmGetTemplateName(Key key, uint32_t bit) {
    if (key == key_address_templates) return find(address_names, bit);
    const char* older = describesServices() ? find(older_service_names, bit) : nullptr;
    return older ? older : find(service_names, bit);
}

uint32_t pmGetPreDefinedTemplates(Key key) {
    if (key == key_address_templates) return offered_addresses;
    return describesServices() ? offered_with_descriptions
                               : dmGetUint32D(key_offered_categories, 0) | offered_always;
}

int pmGetNumPreDefinedTemplates(Key key) {
    return std::popcount(pmGetPreDefinedTemplates(key));
}

uint32_t pmGetNextPreDefinedTemplate(Key key, uint32_t bit) {
    const uint32_t higher =
        bit ? pmGetPreDefinedTemplates(key) & ~(2 * bit - 1) : pmGetPreDefinedTemplates(key);
    return higher & -higher;
}

uint32_t pmGetPreDefinedTemplateByIpId(const PmIpId& id) {
    for (const uint32_t bit : {all_ipv4, all_ipv6, link_local_ipv6}) {
        const Pair pair = pairsOf(0, bit).front();
        if (pair.local.kind == id.kind && !std::strncmp(pair.local.first, id.first, sizeof id.first) &&
            !std::strncmp(pair.local.second, id.second, sizeof id.second))
            return bit;
    }
    return 0;
}

int pmGetDefaultTemplate(void* record, uint32_t bit, int kind, int row) {
    enum { service_template, address_template, rule = 3 };
    if (row < 0 || (row > 0 && kind != address_template)) return -1;
    switch (kind) {
    case service_template: {
        PmServicePolicy filled = freeServiceTemplate();
        if (const char* name = pmGetTemplateName(key_service_templates, bit)) {
            filled.word = bit;
            filled.filling = bit == all_services ? pm_none : pm_predefined;
            std::strncpy(filled.name, name, sizeof filled.name - 1);
        } else if (bit != 0x200 && bit != 0x400) {
            return -1;
        }
        std::memcpy(record, &filled, sizeof filled);
        return 0;
    }
    case address_template: {
        const std::vector<PmIdPolicy> rows =
            bit == 0x20 || bit == 0x40 ? std::vector{freeAddressTemplate()} : predefinedAddresses(0, bit);
        if (size_t(row) >= rows.size()) return -1;
        std::memcpy(record, &rows[size_t(row)], sizeof(PmIdPolicy));
        return 0;
    }
    case rule: {
        if (bit != 1 && bit != 2 && bit != 8) return -1;
        const PmRule filled = bit == 8 ? free_rule : defaultRule(bit);
        std::memcpy(record, &filled, sizeof filled);
        return 0;
    }
    default:
        return -1;
    }
}

} // namespace vireo
