// The firewall wizard's templates: making one for addresses or for services, and the services that people add.

#include "net/sockets/address_text.h"
#include "policy/policy_tables.h"
#include "policy/rows.h"
#include "policy/validators.h"
#include "settings/addresses.h"
#include "web/connection.h"
#include "web/forms/firewall.h"
#include "web/forms/firewall_wizard.h"
#include "web/pages/main.h"
#include "web/setting_fields.h"

#include <algorithm>
#include <cerrno>

namespace vireo {

using namespace http;

// ---------------------------------------------------------------------------------------------------- a new address template

// One side of the form: what was chosen, and the texts that go with it.
namespace {

struct Side {
    bool is_local;
    const char* control; // that is refused
    int32_t kind, single, predefined, range, prefix;
    const char *address, *from, *to, *network, *length;
    int list;
};

template<size_t size>
bool copyText(char (&field)[size], const char* text) {
    std::memset(field, 0, size);
    const size_t length = strlen(text);
    std::memcpy(field, text, std::min(length, size - 1));
    return length < size;
}

PmIpId spanOf(const Side& side) {
    PmIpId id = pmGetDefaultIpId();
    if (side.kind == side.predefined) {
        PmIdPolicy record = freeAddressTemplate();
        if (isOffered(key_address_templates, side.list) && side.list < first_own_template)
            pmGetDefaultTemplate(&record, static_cast<uint32_t>(side.list), 1);
        return side.is_local ? record.local : record.remote;
    }
    const char* first = side.kind == side.range    ? side.from
                        : side.kind == side.prefix ? side.network
                                                   : side.address;
    const char* second = side.kind == side.range ? side.to : side.kind == side.prefix ? side.length : "0";
    if (!copyText(id.first, first) || !copyText(id.second, second)) id.first[0] = 0;
    const bool is_ipv6 = pmGetIpVersion(id.first) == family_ipv6;
    id.kind = side.kind == side.range    ? (is_ipv6 ? pm_ipv6_range : pm_ipv4_range)
              : side.kind == side.prefix ? (is_ipv6 ? pm_ipv6_prefix : pm_ipv4_prefix)
                                         : (is_ipv6 ? pm_ipv6_address : pm_ipv4_address);
    return id;
}

int addressFault() { // the text for what a validator has put into `errno`
    const int bits = errno;
    const auto has = [bits](int error) { return (bits & error & 0xFFFFFF) != 0; };
    return has(pm_error_address)         ? text_firewall_bad_address
           : has(pm_error_address_range) ? text_firewall_bad_range
           : has(pm_error_prefix)        ? text_firewall_bad_prefix
                                         : 0;
}

} // namespace

// Where the form has no other value, it shows the template that is changed.
void* ewaFormSelect_addr_prelist(EwsContext* context, EwsOption* option, void* iteration) {
    return ewaFormSelect_addr_prermtelist(context, option, iteration);
}
void* ewaFormSelect_addr_prermtelist(EwsContext* context, EwsOption* option, void* iteration) {
    static int32_t value;
    value = static_cast<int32_t>(pmGetNextPreDefinedTemplate(
        key_address_templates, static_cast<uint32_t>(reinterpret_cast<uintptr_t>(iteration))));
    if (value == 0) return nullptr;
    option->value = &value;
    option->text = ofRequest(context, nameOfChoice(context, key_address_templates, value));
    return reinterpret_cast<void*>(static_cast<uintptr_t>(value));
}

int ewaFormServe_AddrTemplCreate(EwsContext* context, AddrTemplCreate* form) {
    const PmIdPolicy record =
        wizard.modified ? addressTemplate(first_own_template + *wizard.modified) : freeAddressTemplate();
    const auto is = [](const PmIpId& id, uint32_t ipv4, uint32_t ipv6) {
        return id.kind == ipv4 || id.kind == ipv6;
    };
    const auto kindOf = [&](const PmIpId& id, int32_t single, int32_t predefined, int32_t range,
                            int32_t prefix) {
        return is(id, pm_ipv4_address, pm_ipv6_address) ? single
               : is(id, pm_ipv4_range, pm_ipv6_range)   ? range
               : is(id, pm_ipv4_prefix, pm_ipv6_prefix) ? prefix
                                                        : predefined;
    };
    const auto text = [&](const PmIpId& id, uint32_t ipv4, uint32_t ipv6, bool second) {
        return std::string(!is(id, ipv4, ipv6) ? "" : second ? id.second : id.first);
    };
    const PmIpId &local = record.local, &remote = record.remote;
    showField(context, *form, FIELD(AddrTemplCreate, addrtmpname), record.name);
    showField(context, *form, FIELD(AddrTemplCreate, IPaddr_local),
              kindOf(local, option::IPL, option::IPLPRE, option::IPLRNG, option::IPLPREFX));
    showField(context, *form, FIELD(AddrTemplCreate, IPaddr_remote),
              kindOf(remote, option::IPR, option::IPRPRE, option::IPRRNG, option::IPRPREFX));
    const std::string own = settingText(*settingFacts(key_ip_address), key_ip_address.get());
    const std::string single = text(local, pm_ipv4_address, pm_ipv6_address, false);
    showField(context, *form, FIELD(AddrTemplCreate, ipAddress), single.empty() ? own : single);
    showField(context, *form, FIELD(AddrTemplCreate, LclIPAddrfrom),
              text(local, pm_ipv4_range, pm_ipv6_range, false));
    showField(context, *form, FIELD(AddrTemplCreate, LclIPAddrto),
              text(local, pm_ipv4_range, pm_ipv6_range, true));
    showField(context, *form, FIELD(AddrTemplCreate, IPAddrprefixlcl),
              text(local, pm_ipv4_prefix, pm_ipv6_prefix, false));
    showField(context, *form, FIELD(AddrTemplCreate, IPAddrprefixlclto),
              text(local, pm_ipv4_prefix, pm_ipv6_prefix, true));
    showField(context, *form, FIELD(AddrTemplCreate, RmtIPAddr),
              text(remote, pm_ipv4_address, pm_ipv6_address, false));
    showField(context, *form, FIELD(AddrTemplCreate, RmtIPAddrfrom),
              text(remote, pm_ipv4_range, pm_ipv6_range, false));
    showField(context, *form, FIELD(AddrTemplCreate, RmtIPAddrto),
              text(remote, pm_ipv4_range, pm_ipv6_range, true));
    showField(context, *form, FIELD(AddrTemplCreate, IPAddrprefix),
              text(remote, pm_ipv4_prefix, pm_ipv6_prefix, false));
    showField(context, *form, FIELD(AddrTemplCreate, IPAddrpreto),
              text(remote, pm_ipv4_prefix, pm_ipv6_prefix, true));
    showWizardButtons(context, form);
    return 0;
}

static void refuseName(EwsContext* context, const char* control, Key table, const char* name) {
    const int own_row = wizard.modified.value_or(-1);
    const int fault = !*name || strlen(name) >= sizeof PmIdPolicy::name || validatePmName(table, name) != 0
                          ? text_firewall_name_hint
                      : pmUniqueNameTest(table, own_row, name, pm_user_defined, 0) != 0
                          ? text_firewall_name_taken
                          : 0;
    if (fault) refuse(context, control, text_firewall_name, ztwebGetNlsStr(context, fault));
}

const char* ewaFormSubmit_AddrTemplCreate(EwsContext* context, AddrTemplCreate* form) {
    static constexpr char own_page[] = "/ipsec_creaddress.htm";
    if (const auto answer = leaveStep(context, *form)) return *answer;
    if (!isPressed(form->status.Ok)) return address_page;
    for (const auto& [control, typed] : {std::pair{"addrtmpname", form->addrtmpname},
                                         {"ipAddress", form->ipAddress},
                                         {"LclIPAddrfrom", form->LclIPAddrfrom},
                                         {"LclIPAddrto", form->LclIPAddrto},
                                         {"IPAddrprefixlcl", form->IPAddrprefixlcl},
                                         {"IPAddrprefixlclto", form->IPAddrprefixlclto},
                                         {"RmtIPAddr", form->RmtIPAddr},
                                         {"RmtIPAddrfrom", form->RmtIPAddrfrom},
                                         {"RmtIPAddrto", form->RmtIPAddrto},
                                         {"IPAddrprefix", form->IPAddrprefix},
                                         {"IPAddrpreto", form->IPAddrpreto}})
        noteTyped(context, control, typed);
    noteTyped(context, "IPaddr_local", std::to_string(form->IPaddr_local));
    noteTyped(context, "IPaddr_remote", std::to_string(form->IPaddr_remote));

    const Side local{.is_local = true,
                     .control = "IPL",
                     .kind = form->IPaddr_local,
                     .single = option::IPL,
                     .predefined = option::IPLPRE,
                     .range = option::IPLRNG,
                     .prefix = option::IPLPREFX,
                     .address = form->ipAddress,
                     .from = form->LclIPAddrfrom,
                     .to = form->LclIPAddrto,
                     .network = form->IPAddrprefixlcl,
                     .length = form->IPAddrprefixlclto,
                     .list = form->addr_prelist};
    const Side remote{.is_local = false,
                      .control = "IPR",
                      .kind = form->IPaddr_remote,
                      .single = option::IPR,
                      .predefined = option::IPRPRE,
                      .range = option::IPRRNG,
                      .prefix = option::IPRPREFX,
                      .address = form->RmtIPAddr,
                      .from = form->RmtIPAddrfrom,
                      .to = form->RmtIPAddrto,
                      .network = form->IPAddrprefix,
                      .length = form->IPAddrpreto,
                      .list = form->addr_prermtelist};
    PmIdPolicy record = freeAddressTemplate();
    record.word = pm_user_defined;
    refuseName(context, "addrtmpname", key_address_templates, form->addrtmpname);
    copyText(record.name, form->addrtmpname);
    for (const Side& side : {local, remote}) {
        PmIpId& id = side.is_local ? record.local : record.remote;
        id = spanOf(side);
        errno = 0;
        if (id.kind == pm_no_address || validatePmIpId(key_address_templates, &id) != 0) {
            const int fault = addressFault();
            refuse(context, side.control, side.is_local ? text_firewall_local : text_firewall_remote,
                   ztwebGetNlsStr(context, fault ? fault : text_firewall_bad_address));
        }
    }
    if (!hasRefusals(context) && validatePmIdPolicy(key_address_templates, &record) != 0)
        refuse(context, "IPR", text_firewall_remote, ztwebGetNlsStr(context, text_firewall_bad_pair));
    if (hasRefusals(context)) return own_page;

    const int row = wizard.modified ? *wizard.modified : pmIsFull(0, key_address_templates);
    const bool is_stored = changePolicy(context, [&](SessionValues& session) {
        const bool done = writeRow(session.handle(), key_address_templates, row, record) &&
                          (!wizard.modified || session.set(key_policy_modified, 1u) == 0);
        return done ? 0 : int{text_web_cannot_be};
    });
    if (!is_stored) return own_page;
    wizard.rule.addresses = first_own_template + row;
    return address_page;
}

// ---------------------------------------------------------------------------------------------------- a new service template

NamedValues chosenServices(EwsContext* context) {
    NamedValues lines;
    for (const PmService& service : wizard.services)
        lines.push_back({text_firewall_service, serviceText(context, service)});
    return lines;
}

int ewaFormServe_ServTemplCreate(EwsContext* context, ServTemplCreate* form) {
    showField(context, *form, FIELD(ServTemplCreate, IPsecTemplateName), wizard.service_template_name);
    SHOW_BUTTON(context, *form, SelectSrv, text_firewall_select);
    showWizardButtons(context, form);
    return 0;
}

// The template's row with the services that were chosen. 0, or the text of what went wrong.
static int stageServiceTemplate(SessionValues& session, int row) {
    PmServicePolicy record = freeServiceTemplate();
    record.word = pm_user_defined;
    copyText(record.name, wizard.service_template_name.c_str());
    for (const PmService& service : wizard.services) {
        const int member = pmAddOneIpsecService(session.handle(), service);
        if (member < 0 || pmAddServiceToTemplate(&record, member) != 0) return text_firewall_services_full;
    }
    if (!writeRow(session.handle(), key_service_templates, row, record)) return text_web_cannot_be;
    return wizard.modified && session.set(key_policy_modified, 1u) != 0 ? int{text_web_cannot_be} : 0;
}

const char* ewaFormSubmit_ServTemplCreate(EwsContext* context, ServTemplCreate* form) {
    static constexpr char own_page[] = "/ipsec_cresrv.htm";
    if (const auto answer = leaveStep(context, *form)) return *answer;
    wizard.service_template_name = form->IPsecTemplateName;
    if (isPressed(form->status.SelectSrv)) return "/ipsec_selcustsrv.htm";
    if (!isPressed(form->status.Ok)) return service_page;
    refuseName(context, "IPsecTemplateName", key_service_templates, form->IPsecTemplateName);
    if (wizard.services.empty())
        refuse(context, "SelectSrv", text_firewall_services,
               ztwebGetNlsStr(context, text_firewall_no_services));
    if (hasRefusals(context)) return own_page;
    const int row = wizard.modified ? *wizard.modified : pmIsFull(0, key_service_templates);
    if (!changePolicy(context, [&](SessionValues& session) { return stageServiceTemplate(session, row); }))
        return own_page;
    wizard.rule.services = first_own_template + row;
    return service_page;
}

// ------------------------------------------------------------------------------------------------------ choosing services

static std::vector<PmService> offeredServices(bool own) {
    std::vector<PmService> services = pmGetServiceOrderedList(key_registered_services, by_name);
    std::erase_if(services, [own](const PmService& service) {
        return !service.name[0] || (service.origin == pm_of_user) != own;
    });
    return services;
}
int ownServices() {
    return static_cast<int>(offeredServices(true).size());
}
int deviceServices() {
    return static_cast<int>(offeredServices(false).size());
}
static std::string nameOfRow(EwsContext* context, bool own) {
    const std::vector<PmService> services = offeredServices(own);
    const auto row = static_cast<size_t>(ewsContextRepetition(context) - 1);
    return row < services.size() ? serviceText(context, services[row]) : "";
}
std::string ownServiceName(EwsContext* context) {
    return nameOfRow(context, true);
}
std::string deviceServiceName(EwsContext* context) {
    return nameOfRow(context, false);
}

static bool isChosen(const PmService& service) {
    return std::ranges::any_of(wizard.services,
                               [&](const PmService& chosen) { return isSameService(chosen, service); });
}

int ewaFormServe_SelectCustServ(EwsContext* context, SelectCustServ* form) {
    const std::vector<PmService> own = offeredServices(true), device = offeredServices(false);
    for (size_t i = 0; i < own.size(); ++i)
        showCell(context, form->customservicelist.row[i],
                 FIELD(SelectCustServ::customservicelist_row, ownService), i, isChosen(own[i]));
    for (size_t i = 0; i < device.size(); ++i)
        showCell(context, form->predefinedservicelist.row[i],
                 FIELD(SelectCustServ::predefinedservicelist_row, deviceService), i, isChosen(device[i]));
    SHOW_BUTTON(context, *form, MngCusSrv, text_firewall_own_services);
    showWizardButtons(context, form);
    return 0;
}
const char* ewaFormSubmit_SelectCustServ(EwsContext* context, SelectCustServ* form) {
    if (const auto answer = leaveStep(context, *form)) return *answer;
    if (isPressed(form->status.Ok) || isPressed(form->status.MngCusSrv)) {
        wizard.services.clear();
        const std::vector<PmService> own = offeredServices(true), device = offeredServices(false);
        for (size_t i = 0; i < own.size(); ++i)
            if (form->customservicelist.row[i].ownService) wizard.services.push_back(own[i]);
        for (size_t i = 0; i < device.size(); ++i)
            if (form->predefinedservicelist.row[i].deviceService) wizard.services.push_back(device[i]);
    }
    return isPressed(form->status.MngCusSrv) ? "/ipsec_addcustsrv.htm" : "/ipsec_cresrv.htm";
}

// ------------------------------------------------------------------------------------------------------- people's services

void* ewaFormSelect_configdnewService(EwsContext* context, EwsOption* option, void* iteration) {
    const std::vector<PmService> services = offeredServices(true);
    const auto place = reinterpret_cast<size_t>(iteration);
    if (place >= services.size()) return nullptr;
    option->value = ofRequest(context, services[place].name);
    option->text = ofRequest(context, serviceText(context, services[place]));
    return reinterpret_cast<void*>(place + 1);
}

int ewaFormServe_CstServicecfg(EwsContext* context, CstServicecfg* form) {
    showField(context, *form, FIELD(CstServicecfg, IPsec_CustServiceName), "");
    showField(context, *form, FIELD(CstServicecfg, IPsec_protocol), option::TCP);
    showField(context, *form, FIELD(CstServicecfg, IPsec_service), option::LOCALSRV);
    showField(context, *form, FIELD(CstServicecfg, IPsec_LocalPortRangeFrom), "");
    showField(context, *form, FIELD(CstServicecfg, IPsec_LocalPortRangeTo), "");
    showField(context, *form, FIELD(CstServicecfg, IPsec_RemotePortRangeFrom), "");
    showField(context, *form, FIELD(CstServicecfg, IPsec_RemotePortRangeTo), "");
    showField(context, *form, FIELD(CstServicecfg, ICMP_MsgType), "");
    SHOW_BUTTON(context, *form, IPsec_Add, text_firewall_add_service);
    SHOW_BUTTON(context, *form, Delete, text_web_delete);
    showWizardButtons(context, form);
    return 0;
}

// A number of a page; refused by name. Empty: 0.
static uint32_t typedNumber(EwsContext* context, const char* control, int label, const char* text,
                            uint32_t least, uint32_t most) {
    noteTyped(context, control, text);
    const std::string_view digits = text;
    const bool is_number =
        digits.size() <= 5 && digits.find_first_not_of("0123456789") == std::string_view::npos;
    const unsigned long number = is_number && !digits.empty() ? std::stoul(text) : 0;
    if (!is_number || number > most || (!digits.empty() && number < least))
        refuse(context, control, label,
               ztwebGetNlsMessage(context, text_web_number_range, std::to_string(least), std::to_string(most)));
    return static_cast<uint32_t>(number);
}

static void addOwnService(EwsContext* context, const CstServicecfg& form) {
    const uint32_t protocol = form.IPsec_protocol == option::UDP      ? pm_udp
                              : form.IPsec_protocol == option::ICMPv4 ? pm_icmp
                              : form.IPsec_protocol == option::ICMPv6 ? pm_icmpv6
                                                                      : pm_tcp;
    const bool is_icmp = protocol == pm_icmp || protocol == pm_icmpv6;
    constexpr uint32_t highest_port = 65535;
    const auto port = [&](const char* control, const char* text, int label) {
        return typedNumber(context, control, label, text, 1, highest_port);
    };
    const uint32_t local_low = port("IPsec_LocalPortRangeFrom", form.IPsec_LocalPortRangeFrom,
                                    text_firewall_local_ports),
                   local_high =
                       port("IPsec_LocalPortRangeTo", form.IPsec_LocalPortRangeTo, text_firewall_local_ports),
                   remote_low = port("IPsec_RemotePortRangeFrom", form.IPsec_RemotePortRangeFrom,
                                     text_firewall_remote_ports),
                   remote_high = port("IPsec_RemotePortRangeTo", form.IPsec_RemotePortRangeTo,
                                      text_firewall_remote_ports),
                   type =
                       typedNumber(context, "ICMP_MsgType", text_firewall_icmp_type, form.ICMP_MsgType, 0, 255);
    const char* name = form.IPsec_CustServiceName;
    noteTyped(context, "IPsec_CustServiceName", name);
    noteTyped(context, "IPsec_protocol", std::to_string(form.IPsec_protocol));
    noteTyped(context, "IPsec_service", std::to_string(form.IPsec_service));
    const std::vector<PmService> present = offeredServices(true);
    const bool is_taken =
        std::ranges::any_of(present, [&](const PmService& each) { return sameName(each.name, name); });
    constexpr size_t longest_name = 63;
    if (!*name || strlen(name) > longest_name || validatePmName(key_registered_services, name) != 0 || is_taken)
        refuse(context, "IPsec_CustServiceName", text_firewall_name,
               ztwebGetNlsStr(context, is_taken ? text_firewall_name_taken : text_firewall_name_hint));
    for (const auto& [low, high, control, label] :
         {std::tuple{local_low, local_high, "IPsec_LocalPortRangeTo", text_firewall_local_ports},
          {remote_low, remote_high, "IPsec_RemotePortRangeTo", text_firewall_remote_ports}})
        if (!is_icmp && high && high <= low)
            refuse(context, control, label, ztwebGetNlsStr(context, text_firewall_bad_range));
    if (hasRefusals(context)) return;

    const bool is_added = changePolicy(context, [&](SessionValues& session) {
        const uint32_t role = form.IPsec_service == option::REMOTESRV ? pm_client : pm_server;
        const int result = pmAddCustomService(session.handle(), name, role, is_icmp ? type : local_low,
                                              is_icmp ? 0 : local_high, is_icmp ? 0 : remote_low,
                                              is_icmp ? 0 : remote_high, protocol, pm_of_user);
        return result == 0 || result == pm_merged ? 0
               : result == pm_full                ? int{text_firewall_services_full}
                                                  : int{text_web_cannot_be};
    });
    if (is_added) ewsContextNetHandle(context)->page.typed.clear(); // the form is ready for the next one
}

const char* ewaFormSubmit_CstServicecfg(EwsContext* context, CstServicecfg* form) {
    static constexpr char own_page[] = "/ipsec_addcustsrv.htm";
    if (const auto answer = leaveStep(context, *form)) return *answer;
    if (isPressed(form->status.IPsec_Add)) {
        addOwnService(context, *form);
        return own_page;
    }
    if (!isPressed(form->status.Delete)) return "/ipsec_selcustsrv.htm";
    const std::string name = form->configdnewService;
    if (name.empty()) return own_page;
    const bool is_deleted = changePolicy(context, [&](SessionValues& session) {
        return pmDeleteService(session.handle(), name.c_str()) == 0 ? 0 : int{text_firewall_in_use};
    });
    if (is_deleted) std::erase_if(wizard.services, [&](const PmService& each) { return name == each.name; });
    return own_page;
}

} // namespace vireo
