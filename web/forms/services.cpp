// Which services the device offers: all of them on one page, and on "Misc. Settings" with what else they need.

#include "datastore/dm.h"
#include "datastore/log/logging_manager.h"
#include "net/ipconfig/capabilities.h"
#include "printsvc/lpd_queues.h"
#include "settings/addresses.h"
#include "settings/device.h"
#include "settings/discovery.h"
#include "settings/netware.h"
#include "settings/network_port.h"
#include "settings/printer.h"
#include "settings/printing.h"
#include "settings/proxy.h"
#include "settings/syslog.h"
#include "settings/tcp_ip.h"
#include "settings/telnet.h"
#include "settings/web.h"
#include "settings/web_services.h"
#include "web/hints.h"
#include "web/pages/main.h"
#include "web/setting_fields.h"

#include <algorithm>
#include <charconv>
#include <vector>

namespace vireo {

using namespace http;

// ----------------------------------------------------------------------------------------- IPP, with and without TLS

static bool allowsIpp(IppConnections only) {
    const IppConnections allowed = key_ipp_connections.get();
    return allowed == ipp_all || allowed == only;
}

static void stageIpp(bool plain, bool secure, SessionValues& session) {
    const IppConnections allowed =
        plain ? (secure ? ipp_all : ipp_plain_only) : (secure ? ipp_secure_only : ipp_off);
    if (allowed != key_ipp_connections.get()) session.set(key_ipp_connections, allowed);
}

// ------------------------------------------------------------------------------------------------------- all protocols

static constexpr SettingField<allprotoForm> protocols[] = {
    {FIELD(allprotoForm, IPX), key_enabled_stacks, text_web_ipx, stack_ipx},
    {FIELD(allprotoForm, AppleTalk), key_enabled_stacks, text_web_appletalk, stack_appletalk},
    {FIELD(allprotoForm, DLC), key_enabled_stacks, text_web_dlc, stack_llc},
    {FIELD(allprotoForm, SLP), key_slp_enabled, text_web_slp},
    {FIELD(allprotoForm, M_DNS), key_mdns_enabled, text_web_mdns},
    {FIELD(allprotoForm, M_IPV4), key_ipv4_multicast, text_web_mdns_ipv4},
    {FIELD(allprotoForm, Ws_Discovery), key_ws_discovery_enabled, text_web_ws_discovery},
    {FIELD(allprotoForm, EnableWINSPort), key_wins_port, text_web_wins_port},
    {FIELD(allprotoForm, WINSRegistration), key_wins_registration, text_web_wins_register},
    {FIELD(allprotoForm, Telnet), key_telnet_enabled, text_web_telnet},
    {FIELD(allprotoForm, RCFG), key_remote_configuration, text_web_rcfg},
    {FIELD(allprotoForm, XML_Ser), key_xml_services_enabled, text_web_xml},
    {FIELD(allprotoForm, TftpFilePullDown), key_fetch_bootp_file, text_web_config_file},
    {FIELD(allprotoForm, FTPUpgrade), key_ftp_download, text_web_ftp_firmware},
};
static constexpr SettingField<allprotoForm> print_protocols[] = {
    {FIELD(allprotoForm, Port9100), key_raw_port_enabled, text_web_raw_port},
    {FIELD(allprotoForm, LPD), key_lpd_enabled, text_web_lpd},
    {FIELD(allprotoForm, FTP), key_ftp_printing, text_web_ftp},
    {FIELD(allprotoForm, WS_Print), key_ws_print_enabled, text_web_ws_print},
};

int ewaFormServe_allprotoForm(EwsContext* context, allprotoForm* form) {
    showField(context, *form, FIELD(allprotoForm, IPP), allowsIpp(ipp_plain_only));
    showField(context, *form, FIELD(allprotoForm, IPPS), allowsIpp(ipp_secure_only));
    showSettings(context, print_protocols, *form);
    return showSettings(context, protocols, *form);
}

const char* ewaFormSubmit_allprotoForm(EwsContext* context, allprotoForm* form) {
    return applySettings(context, protocols, *form, "/all_protocols.html", [&](SessionValues& session) {
        if (!isPrintCapable()) return;
        stageSettings(context, print_protocols, *form, session);
        stageIpp(form->IPP, form->IPPS, session);
    });
}

// ------------------------------------------------------------------------------------------------------ misc. settings

static constexpr Choice links[] = {{option::ZAUTOS, link_automatic},
                                   {option::Z10TFULL, link_10_full},
                                   {option::Z10THALF, link_10_half},
                                   {option::Z100TFULL, link_100_full},
                                   {option::Z100THALF, link_100_half}};
static constexpr Choice facilities[] = {{option::LPR, 6},     {option::LOCAL0, 16}, {option::LOCAL1, 17},
                                        {option::LOCAL2, 18}, {option::LOCAL3, 19}, {option::LOCAL4, 20},
                                        {option::LOCAL5, 21}, {option::LOCAL6, 22}, {option::LOCAL7, 23}};
static constexpr SettingField<AppForm> services[] = {
    {FIELD(AppForm, IP_SLP), key_slp_enabled, text_web_slp},
    {FIELD(AppForm, M_DNS), key_mdns_enabled, text_web_mdns},
    {FIELD(AppForm, M_IPV4), key_ipv4_multicast, text_web_mdns_ipv4},
    {FIELD(AppForm, Ws_Discovery), key_ws_discovery_enabled, text_web_ws_discovery},
    {FIELD(AppForm, EnableWINSPort), key_wins_port, text_web_wins_port},
    {FIELD(AppForm, WINSRegistration), key_wins_registration, text_web_wins_register},
    {FIELD(AppForm, IP_Telnet), key_telnet_enabled, text_web_telnet},
    {FIELD(AppForm, XML_Ser), key_xml_services_enabled, text_web_xml},
    {FIELD(AppForm, UVPL_Services), key_second_port_enabled, text_web_extensions},
    {FIELD(AppForm, TftpFilePullDown), key_fetch_bootp_file, text_web_config_file},
    {FIELD(AppForm, HttpTimeOut), key_http_idle_timeout, text_web_http_timeout, text_web_http_timeout_hint},
    {FIELD(AppForm, SyslogType), key_syslog_facility, text_web_syslog_facility, facilities},
    {FIELD(AppForm, wipeCompleteConfiguration), cKeyDmResetPersWipe, text_web_wipe},
    {FIELD(AppForm, IP_LAA), key_mac_address_record, text_web_hardware_address, text_web_laa_hint},
};
static constexpr SettingField<AppForm> print_services[] = {
    {FIELD(AppForm, IP_9100), key_raw_port_enabled, text_web_raw_port},
    {FIELD(AppForm, IP_LPD), key_lpd_enabled, text_web_lpd},
    {FIELD(AppForm, IP_FTP), key_ftp_printing, text_web_ftp},
    {FIELD(AppForm, IP_WSPrint), key_ws_print_enabled, text_web_ws_print},
    {FIELD(AppForm, Raw_port1), key_extra_port, text_web_extra_port_1, text_web_extra_port_hint, 0},
    {FIELD(AppForm, Raw_port2), key_extra_port, text_web_extra_port_2, text_web_extra_port_hint, 1},
};
static constexpr SettingField<AppForm> ethernet[] = {
    {FIELD(AppForm, LinkSettings), key_port_link_setting, text_web_link, links},
};
static constexpr SettingField<AppForm> scanner[] = {
    {FIELD(AppForm, AIO_SOFT), key_scanner_enabled, text_web_scanner_on},
    {FIELD(AppForm, IP_ScanIdle), key_scan_idle_timeout, text_web_scan_idle, text_web_cannot_be},
    {FIELD(AppForm, SCAN_BASIC), key_web_scan, text_web_scan_pages},
};
static constexpr SettingField<AppForm> scan_to_mail[] = {
    {FIELD(AppForm, SCAN_EMAIL), key_scan_to_mail, text_web_scan_mail},
    {FIELD(AppForm, IP_SMTPId), key_smtp_server, text_web_mail_server, text_web_server_hint},
};

// The three reports for each of the two ways to go on: 1, 5, 2 restart, 3, 6, 4 halt.
struct FaultReaction {
    int32_t action, page;
    uint32_t value;
};
static constexpr FaultReaction faults[] = {
    {option::Reboot, option::Basic, 1}, {option::Reboot, option::None, 2}, {option::Halt, option::Basic, 3},
    {option::Halt, option::None, 4},    {option::Reboot, option::Full, 5}, {option::Halt, option::Full, 6}};

// "9101,9102": TCP has the first five places, UDP the others.
static constexpr size_t places = 5;
static std::string portsOfOthers(size_t first) {
    const PortsOfOthers ports = key_ports_of_others.get();
    std::string text;
    for (size_t i = first; i < first + places; ++i)
        if (ports.entries[i].port) text += (text.empty() ? "" : ",") + std::to_string(ports.entries[i].port);
    return text;
}

// What is typed is the whole list.
static bool takePorts(std::string_view text, size_t first, PortsOfOthers* ports) {
    std::fill_n(ports->entries + first, places, PortsOfOthers().entries[0]);
    for (size_t i = first; !text.empty(); ++i) {
        const std::string_view word = text.substr(0, text.find(','));
        text.remove_prefix(std::min(text.size(), word.size() + 1));
        const size_t begin = std::min(word.find_first_not_of(' '), word.size());
        const size_t end = word.find_last_not_of(' ') + 1;
        uint16_t port = 0;
        const auto [stop, error] = std::from_chars(word.data() + begin, word.data() + end, port);
        if (i == first + places || error != std::errc() || stop != word.data() + end || port == 0) return false;
        ports->entries[i] = {port, 0, first == 0 ? 1u : 2u};
    }
    return true;
}

static void stagePortsOfOthers(EwsContext* context, const AppForm& form, SessionValues& session) {
    if (!(form.status.xip2_streams & field_posted) || !(form.status.xip2_datagrams & field_posted)) return;
    if (form.xip2_streams == portsOfOthers(0) && form.xip2_datagrams == portsOfOthers(places)) return;
    PortsOfOthers ports = key_ports_of_others.get();
    if (!takePorts(form.xip2_streams, 0, &ports))
        refuse(context, "xip2_streams", text_web_tcp_ports, ztwebGetNlsStr(context, text_web_ports_hint));
    if (!takePorts(form.xip2_datagrams, places, &ports))
        refuse(context, "xip2_datagrams", text_web_udp_ports, ztwebGetNlsStr(context, text_web_ports_hint));
    session.set(key_ports_of_others, &ports, sizeof ports, 0);
}

// Which service mDNS offers first: 1 the raw port, 2 IPP, from 3 on the LPD queues.
static std::vector<ListOption> servicesOfMdns(EwsContext* context) {
    const bool prints_postscript = dmGetUint32D(key_speaks_postscript, 0);
    const uint32_t first = dmGetUint32D(key_mdns_service, 0);
    std::vector<ListOption> list;
    const auto add = [&](int32_t value, int text, bool is_on, std::string queue = "") {
        std::string name = ztwebGetNlsStr(context, text);
        if (!is_on) name = ztwebGetNlsStr(context, text_menu_not_available) + " (" + name + ")";
        if (!queue.empty()) name += " (" + queue + ")";
        list.push_back({value, std::move(name), static_cast<uint32_t>(value) == first});
    };
    add(1, text_web_raw_printing, key_raw_port_enabled.get());
    add(2, text_web_ipp_printing, key_ipp_connections.get() == ipp_all);
    if (!key_lpd_enabled.get()) add(3, text_web_lpd_printing, false);
    for (int i = 0; i < lpd_queue_count && key_lpd_enabled.get(); ++i) {
        const LpdQueue queue = key_lpd_queues.get(i);
        constexpr const char* built_in[] = {"RAW", "TEXT", "AUTO", "BINPS"};
        if (!*queue.name || (queue.type == queue_binary_postscript && !prints_postscript)) continue;
        add(i + 3, text_web_lpd_printing, true, i < built_in_queues ? built_in[i] : queue.name);
    }
    return list;
}

void* ewaFormSelect_priorityService(EwsContext* context, EwsOption* option, void* iteration) {
    static std::vector<ListOption> list;
    if (!iteration) list = servicesOfMdns(context);
    if (const std::string* typed = typedText(context, "priorityService"); typed && !iteration)
        for (ListOption& each : list)
            each.selected = std::to_string(each.value) == *typed;
    return nextOption(list, option, iteration);
}

// Browsers send the first entry when none is selected: the present one may be a queue, and LPD off.
static int32_t shownFirstService(EwsContext* context) {
    const std::vector<ListOption> list = servicesOfMdns(context);
    const auto present = std::ranges::find_if(list, &ListOption::selected);
    return present == list.end() ? list.front().value : present->value;
}

static void stageFirstService(EwsContext* context, const AppForm& form, SessionValues& session) {
    if (!hasSetting(key_mdns_service_configured) || !(form.status.priorityService & field_posted)) return;
    if (form.priorityService == shownFirstService(context)) return;
    const auto wanted = static_cast<uint32_t>(form.priorityService);
    const bool raw = key_raw_port_enabled.get(), lpd = key_lpd_enabled.get();
    const bool has_mdns = form.M_DNS && form.M_IPV4 && key_mdns_enabled.get() && key_ipv4_multicast.get();
    if (!has_mdns || !(raw || lpd) || (wanted == 1 && !raw) || (wanted == 3 && !lpd))
        addResult(context, Outcome::warn, ztwebGetNlsStr(context, text_web_first_service),
                  ztwebGetNlsStr(context, text_web_first_stays));
    else if (session.set(key_mdns_service_configured, wanted) != 0)
        refuse(context, "priorityService", text_web_first_service,
               ztwebGetNlsStr(context, text_web_mdns_needs));
}

int ewaFormServe_AppForm(EwsContext* context, AppForm* form) {
    showField(context, *form, FIELD(AppForm, IP_IPP), allowsIpp(ipp_plain_only));
    showField(context, *form, FIELD(AppForm, IP_IPPS), allowsIpp(ipp_secure_only));
    showField(context, *form, FIELD(AppForm, xip2_streams), portsOfOthers(0));
    showField(context, *form, FIELD(AppForm, xip2_datagrams), portsOfOthers(places));
    const auto* fault = std::ranges::find(faults, dmGetUint32D(cKeyLmErrorBehavior, 0), &FaultReaction::value);
    if (fault == std::end(faults)) fault = &faults[2];
    showField(context, *form, FIELD(AppForm, ErrorAction), fault->action);
    showField(context, *form, FIELD(AppForm, ErrorPage), fault->page);
    showSettings(context, print_services, *form);
    showSettings(context, ethernet, *form);
    showSettings(context, scanner, *form);
    showSettings(context, scan_to_mail, *form);
    return showSettings(context, services, *form);
}

const char* ewaFormSubmit_AppForm(EwsContext* context, AppForm* form) {
    if (!allPosted(form->status.SyslogType) || (isEthernet() && !allPosted(form->status.LinkSettings)))
        return nullptr;
    return applySettings(context, services, *form, "/application_param.htm", [&](SessionValues& session) {
        if (isEthernet()) stageSettings(context, ethernet, *form, session);
        if (isPrintCapable()) {
            stageSettings(context, print_services, *form, session);
            stageIpp(form->IP_IPP, form->IP_IPPS, session);
        }
        stagePortsOfOthers(context, *form, session);
        stageFirstService(context, *form, session);
        if (isMFP()) {
            stageSettings(context, scanner, *form, session);
            form->SCAN_EMAIL = form->SCAN_EMAIL && form->SCAN_BASIC;
            stageSettings(context, scan_to_mail, *form, session);
        }
        for (const FaultReaction& fault : faults)
            if (isUSB() && fault.action == form->ErrorAction && fault.page == form->ErrorPage)
                session.set(cKeyLmErrorBehavior, fault.value);
    });
}

} // namespace vireo
