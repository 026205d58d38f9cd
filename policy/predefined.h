#pragma once

// The templates that come with the device. Each is known by one bit. An address template may take several rows, since a row
// pairs one span of addresses with another; a service template holds every registered service of its category.

#include "datastore/tm.h"
#include "policy/records.h"
#include "settings/proxy.h"
#include "texts/language.h"

#include <string>
#include <vector>

namespace vireo {

enum AddressTemplate : uint32_t {
    all_addresses = 0x1,
    all_ipv4 = 0x2,
    all_ipv6 = 0x4,
    link_local_ipv6 = 0x8,
    other_ipv6 = 0x10,
    all_multicasts = 0x80 // for the device's own rules
};
enum ServiceCategory : uint32_t {
    all_services = 0x1,
    category_print = 0x2,      // these three are for printers
    category_management = 0x4, // that do not describe
    category_peripheral = 0x8, // their services themselves
    category_newer_print = 0x10,
    category_newer_management = 0x20,
    category_discovery = 0x800,
    category_required_by_ipv6 = 0x1000,
    category_fail_safe = 0x2000,
    category_pass_through = 0x4000
};

// The bits of these that a service has, or a service template stands for. 0 for all services, and for a person's own.
constexpr uint32_t categoriesOf(uint32_t word) {
    return word & ~(pm_every_service | pm_free_row | pm_user_defined);
}

bool describesServices(); // printer and device both speak a version in which the printer registers its services itself

// The addresses come from the session, since they may be about to change. None for an unknown bit.
std::vector<PmIdPolicy> predefinedAddresses(TmSession session, uint32_t bit);
uint32_t pmGetSubnetBcastAddr(TmSession session);

// "" when there is none. `key` says which kind: key_address_templates or key_service_templates. Rows have their English names.
std::string pmGetTemplateName(Key key, uint32_t bit, int language = language_english);
uint32_t pmGetPreDefinedTemplates(Key key); // the bits of those that front ends offer
int pmGetNumPreDefinedTemplates(Key key);
uint32_t pmGetNextPreDefinedTemplate(Key key, uint32_t bit); // 0 starts, and ends
uint32_t pmGetPreDefinedTemplateByIpId(const PmIpId& id); // one that is a single row of it on both sides, or 0

// A record to start from. Kind 0: a service template of the category; 1: a row of an address template; 3: a rule, where bits 1 and 2
// are the default rules. A bit that stands for nothing gives the free row. Returns -1 when there is no such row.
int pmGetDefaultTemplate(void* record, uint32_t bit, int kind, int row = 0);

} // namespace vireo
