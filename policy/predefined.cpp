#include "policy/predefined.h"

#include "net/sockets/address_text.h"
#include "platform/bytes.h"
#include "policy/rows.h"
#include "settings/addresses.h"
#include "settings/firewall.h"
#include "texts/texts.h"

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
    TextNumber text;
};
constexpr Name address_names[] = {
    {all_addresses, text_all_addresses}, {all_ipv4, text_all_ipv4_addresses},
    {all_ipv6, text_all_ipv6_addresses}, {link_local_ipv6, text_link_local_ipv6},
    {other_ipv6, text_other_ipv6},       {all_multicasts, text_all_multicasts},
};
constexpr Name service_names[] = {
    {all_services, text_all_services},
    {category_print, text_card_print_services},
    {category_management, text_card_management_services},
    {category_peripheral, text_printer_services},
    {category_newer_print, text_print_services},
    {category_newer_management, text_management_services},
    {0x40, text_digital_send_services},
    {0x80, text_diagnostic_services},
    {0x100, text_third_party_services},
    {category_discovery, text_discovery_services},
};
// With a printer that describes its services, these name what is left of the older templates.
constexpr Name older_service_names[] = {
    {category_print, text_older_print_services},
    {category_management, text_older_management_services},
    {category_peripheral, text_older_printer_services},
};

template<size_t count>
std::string find(const Name (&names)[count], uint32_t bit, int language) {
    const auto* found = std::find_if(names, names + count, [bit](const Name& name) { return name.bit == bit; });
    return found == names + count ? "" : nlsGetString(found->text, language);
}

constexpr uint32_t version_with_descriptions = 0x400;

} // namespace

bool describesServices() {
    return dmGetUint32D(cKeyXip2PeriphVersion, 0) >= version_with_descriptions &&
           dmGetUint32D(cKeyXip2DeviceVersion, 0) >= version_with_descriptions;
}

uint32_t pmGetSubnetBcastAddr(TmSession session) {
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
        pmGetTemplateName(key_address_templates, bit).copy(row.name, sizeof row.name - 1);
        rows.push_back(row);
    }
    return rows;
}

std::string pmGetTemplateName(Key key, uint32_t bit, int language) {
    if (key == key_address_templates) return find(address_names, bit, language);
    const std::string older = describesServices() ? find(older_service_names, bit, language) : "";
    return older.empty() ? find(service_names, bit, language) : older;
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
        const std::string name = pmGetTemplateName(key_service_templates, bit);
        if (!name.empty()) {
            filled.word = bit;
            filled.filling = bit == all_services ? pm_none : pm_predefined;
            name.copy(filled.name, sizeof filled.name - 1);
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
