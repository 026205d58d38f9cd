// The firewall's templates for addresses: making one, or changing it. Each pairs addresses of the device with addresses of its peers.

#include "net/sockets/address_text.h"
#include "policy/policy_tables.h"
#include "policy/rows.h"
#include "policy/validators.h"
#include "settings/addresses.h"
#include "web/forms/firewall_wizard.h"
#include "web/pages/main.h"
#include "web/setting_fields.h"

#include <algorithm>
#include <cerrno>
#include <span>

namespace vireo {

using namespace http;

namespace {

using Form = AddrTemplCreate;

struct Kind {
    PmAddressKind ipv4, ipv6;
};
constexpr Kind one_address{pm_ipv4_address, pm_ipv6_address}, address_range{pm_ipv4_range, pm_ipv6_range},
    network{pm_ipv4_prefix, pm_ipv6_prefix};

struct Way { // to name addresses: an option, and the texts beside it
    int32_t option;
    Kind kind;
    FieldOf<Form, const char*> first, second = {};
};
constexpr Way local_ways[] = {
    {option::IPL, one_address, {FIELD(Form, ipAddress)}},
    {option::IPLRNG, address_range, {FIELD(Form, LclIPAddrfrom)}, {FIELD(Form, LclIPAddrto)}},
    {option::IPLPREFX, network, {FIELD(Form, IPAddrprefixlcl)}, {FIELD(Form, IPAddrprefixlclto)}},
};
constexpr Way remote_ways[] = {
    {option::IPR, one_address, {FIELD(Form, RmtIPAddr)}},
    {option::IPRRNG, address_range, {FIELD(Form, RmtIPAddrfrom)}, {FIELD(Form, RmtIPAddrto)}},
    {option::IPRPREFX, network, {FIELD(Form, IPAddrprefix)}, {FIELD(Form, IPAddrpreto)}},
};

struct Side {
    int label;
    const char* refused; // the control
    PmIpId PmIdPolicy::* addresses;
    FieldOf<Form, int32_t> way;
    std::span<const Way> ways;
    int32_t predefined; // the option beside the list
    FieldOf<Form, int32_t> list;
};
constexpr Side local{.label = text_firewall_local,
                     .refused = "IPL",
                     .addresses = &PmIdPolicy::local,
                     .way = {FIELD(Form, IPaddr_local)},
                     .ways = local_ways,
                     .predefined = option::IPLPRE,
                     .list = {FIELD(Form, addr_prelist)}},
    remote{.label = text_firewall_remote,
           .refused = "IPR",
           .addresses = &PmIdPolicy::remote,
           .way = {FIELD(Form, IPaddr_remote)},
           .ways = remote_ways,
           .predefined = option::IPRPRE,
           .list = {FIELD(Form, addr_prermtelist)}};

PmIdPolicy presentTemplate() {
    return wizard.modified ? addressTemplate(*wizard.modified) : freeAddressTemplate();
}

// ------------------------------------------------------------------------------------------------------------ showing it

void showSide(EwsContext* context, Form& form, const Side& side, const PmIpId& present) {
    int32_t chosen = side.predefined;
    for (const Way& way : side.ways) {
        const bool is_present = present.kind == way.kind.ipv4 || present.kind == way.kind.ipv6;
        const bool is_own_address = &way == local_ways; // at hand, whatever is chosen
        if (is_present) chosen = way.option;
        showField(context, form, way.first,
                  is_present       ? present.first
                  : is_own_address ? dottedForm(key_ip_address.get())
                                   : "");
        if (way.second.slot) showField(context, form, way.second, is_present ? present.second : "");
    }
    showField(context, form, side.way, chosen);
}

void* offerPredefined(EwsContext* context, const Side& side, EwsOption* option, void* iteration) {
    static int32_t value;
    value = static_cast<int32_t>(pmGetNextPreDefinedTemplate(
        key_address_templates, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(iteration))));
    if (value == 0) return nullptr;
    const std::string* typed = typedText(context, side.list.control);
    const uint32_t present = pmGetPreDefinedTemplateByIpId(presentTemplate().*side.addresses);
    option->value = &value;
    option->text = ofRequest(context, nameOfChoice(context, key_address_templates, value));
    option->selected = std::to_string(value) == (typed ? *typed : std::to_string(present));
    return reinterpret_cast<void*>(static_cast<uintptr_t>(value));
}

} // namespace

int ewaFormServe_AddrTemplCreate(EwsContext* context, AddrTemplCreate* form) {
    const PmIdPolicy present = presentTemplate();
    showField(context, *form, FIELD(AddrTemplCreate, addrtmpname), present.name);
    for (const Side* side : {&local, &remote})
        showSide(context, *form, *side, present.*side->addresses);
    showWizardButtons(context, form);
    return 0;
}
void* ewaFormSelect_addr_prelist(EwsContext* context, EwsOption* option, void* iteration) {
    return offerPredefined(context, local, option, iteration);
}
void* ewaFormSelect_addr_prermtelist(EwsContext* context, EwsOption* option, void* iteration) {
    return offerPredefined(context, remote, option, iteration);
}

// ------------------------------------------------------------------------------------------------------------- taking it

namespace {

PmIpId typedAddresses(const Form& form, const Side& side) { // pm_no_address when there are none
    const auto way = std::ranges::find(side.ways, form.*side.way.slot, &Way::option);
    if (way == side.ways.end()) {
        const int choice = form.*side.list.slot;
        const bool is_predefined = isOffered(key_address_templates, choice) && choice < first_own_template;
        return (is_predefined ? addressTemplate(choice) : freeAddressTemplate()).*side.addresses;
    }
    const std::string first = withoutBlanksAround(form.*way->first.slot),
                      second = way->second.slot ? withoutBlanksAround(form.*way->second.slot) : "0";
    constexpr size_t longest = sizeof PmIpId::first - 1;
    if (first.size() > longest || second.size() > longest) return pmGetDefaultIpId();
    PmIpId addresses{pmGetIpVersion(first.c_str()) == family_ipv6 ? way->kind.ipv6 : way->kind.ipv4, "", ""};
    first.copy(addresses.first, longest);
    second.copy(addresses.second, longest);
    return addresses;
}

// The text for what is wrong with them, or 0.
int faultOf(const PmIpId& addresses) {
    errno = 0;
    if (addresses.kind != pm_no_address && validatePmIpId(key_address_templates, &addresses) == 0) return 0;
    const auto has = [](int error) { return (errno & error & 0xFFFFFF) != 0; };
    return has(pm_error_address)         ? text_firewall_bad_address
           : has(pm_error_address_range) ? text_firewall_bad_range
           : has(pm_error_prefix)        ? text_firewall_bad_prefix
                                         : text_firewall_bad_address;
}

bool isEverybody(const Form& form, const Side& side) {
    return form.*side.way.slot == side.predefined && form.*side.list.slot == all_addresses;
}

// A template pairs addresses of one IP version, so everybody beside an address is everybody of its version. Everybody beside everybody
// would be two pairs: that template is there already.
bool pairSides(const Form& form, PmIdPolicy& record) {
    if (isEverybody(form, local) && isEverybody(form, remote)) return false;
    const auto fits = [&] { return validatePmIdPolicy(key_address_templates, &record) == 0; };
    for (const Side* side : {&local, &remote})
        if (isEverybody(form, *side) && !fits())
            record.*side->addresses = addressTemplate(all_ipv6).*side->addresses;
    return fits();
}

PmIdPolicy typedTemplate(EwsContext* context, const Form& form) {
    PmIdPolicy record = freeAddressTemplate();
    record.word = pm_user_defined;
    std::string_view(form.addrtmpname).copy(record.name, sizeof record.name - 1);
    refuseTemplateName(context, "addrtmpname", key_address_templates, form.addrtmpname);
    for (const Side* side : {&local, &remote}) {
        record.*side->addresses = typedAddresses(form, *side);
        if (const int fault = faultOf(record.*side->addresses))
            refuse(context, side->refused, side->label, ztwebGetNlsStr(context, fault));
    }
    if (!hasRefusals(context) && !pairSides(form, record))
        refuse(context, remote.refused, remote.label, ztwebGetNlsStr(context, text_firewall_bad_pair));
    return record;
}

} // namespace

const char* ewaFormSubmit_AddrTemplCreate(EwsContext* context, AddrTemplCreate* form) {
    static constexpr char own_page[] = "/ipsec_creaddress.htm";
    if (!isPressed(form->status.Ok)) return address_page;
    const PmIdPolicy record = typedTemplate(context, *form);
    if (hasRefusals(context)) return own_page;

    const bool is_stored = changePolicy(context, [&](SessionValues& session) {
        const int row = rowToFill(session, key_address_templates);
        if (row == pm_full) return int{text_firewall_templates_full};
        const bool done = writeRow(session.handle(), key_address_templates, row, record) &&
                          (!wizard.modified || session.set(key_policy_modified, 1u) == 0);
        return done ? 0 : int{text_web_cannot_be};
    });
    if (!is_stored) return own_page;
    chooseFilled(key_address_templates, record.name);
    return address_page;
}

} // namespace vireo
