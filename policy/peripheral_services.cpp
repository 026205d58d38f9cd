// Services of printers that do not describe them to the device.

#include "datastore/log/syslog.h"
#include "policy/policy.h"
#include "policy/policy_tables.h"
#include "policy/predefined.h"
#include "policy/rows.h"

#include <cstdio>

namespace vireo {

namespace {

struct PeripheralService {
    const char* name;
    uint32_t protocol, role, low, high = low;
};
constexpr PeripheralService legacyPeriphServices[] = {
    {"RPC", pm_udp, pm_server, 111},
    {"NFS", pm_udp, pm_server, 2049},
    {"PORTMAP", pm_udp, pm_server, 34861},
    {"MOUNTD", pm_udp, pm_server, 34862},
    {"IoMgrIpAddr", pm_udp, pm_server, 14000},
    {"IoMgrIpAddr", pm_udp, pm_server, 8900},
    {"WXCONFIG", pm_udp, pm_server, 22986},
    {"WXCONFIG", pm_tcp, pm_server, 1783},
    {"CIFS", pm_udp, pm_server, 1026, 1027},
    {"CIFS", pm_udp, pm_server, 11137, 11139},
    {"CIFS", pm_udp, pm_server, 1029},
    {"CIFS", pm_udp, pm_server, 1032},
    {"Wexo VM", pm_tcp, pm_server, 80},
    {"Wexo VM", pm_tcp, pm_server, 7627},
    {"Wexo VM", pm_tcp, pm_server, 4244},
    {"LDAP", pm_udp, pm_client, 389},
    {"LDAP", pm_tcp, pm_client, 389},
    {"SMTP", pm_tcp, pm_client, 25},
    {"WXS", pm_tcp, pm_client, 1783},
    {"WXS", pm_tcp, pm_client, 139},
    {"POP3", pm_udp, pm_client, 110},
    {"POP3", pm_tcp, pm_client, 110},
    {"WXS-FTP", pm_tcp, pm_client, 21},
    {"WXS-FTP", pm_tcp, pm_server, 41960, 41969},
    {"NTP", pm_udp, pm_client, 123},
    {"NTP", pm_tcp, pm_client, 123},
    {"Color and Paper Management", pm_tcp, pm_server, 8085, 8086},
    {"QV Careline - QV Printer Utility", pm_tcp, pm_server, 8090},
};

constexpr uint32_t described_by_printer = 0x400;
enum LogCodeOfChange : uint32_t { templates_kept = 1, templates_renamed = 3 };

// The templates of the older kind get the names that they have beside the newer ones. With a printer that describes its services,
// what is in them becomes the user's own. True when one was for peripherals.
bool renameTemplates(uint32_t offered, bool describes, int* result) {
    constexpr uint32_t source_policy = 0x80000;
    bool had_peripheral = false;
    ConfigSession session(source_policy | session_read_write);
    if (!session) *result = -1;
    for (int row = 0; row < pm_service_template_rows && *result == 0; ++row) {
        PmServicePolicy services;
        if (!readRow(session.handle(), key_service_templates, row, &services)) *result = -1;
        if (*result != 0 || services.word == pm_user_defined || !(services.word & offered)) continue;
        had_peripheral |= services.word == category_peripheral;
        const std::string name = pmGetTemplateName(key_service_templates, services.word);
        if (name.empty()) continue;
        std::snprintf(services.name, sizeof services.name, "%s", name.c_str());
        if (describes) {
            services.word = pm_user_defined;
            services.filling = 0;
        }
        const bool written =
            writeRow(session.handle(), key_service_templates, row, services) &&
            writeWord(session.handle(), key_policy_log_code, describes ? templates_kept : templates_renamed);
        if (!written) *result = -1;
        tcpSyslogFormatC(0, syslog_information, services.name);
    }
    if (*result == 0 && session.commit() != 0) *result = -1;
    return had_peripheral;
}

void followPrinter(bool has_them) {
    for (const PeripheralService& known : legacyPeriphServices) {
        PmService service;
        pmSetSimpleService(&service, known.name, known.role, known.low, known.high, known.protocol,
                           pm_of_printer, pm_name_service);
        has_them ? pmRegisterService(&service) : pmUnregisterService(&service);
    }
}

} // namespace

int pmUpdateWithXipInfo() {
    static bool is_decided = false;
    uint32_t printer, device, offered;
    if (dmGetUint32(cKeyXip2PeriphVersion, &printer) < 0 || dmGetUint32(cKeyXip2DeviceVersion, &device) < 0 ||
        dmGetUint32(key_offered_categories, &offered) < 0)
        return -1;
    if (printer == 0) return 0; // it has not said yet
    const bool describes = describesServices();
    int result = 0;
    const bool had_peripheral = printer >= described_by_printer && renameTemplates(offered, describes, &result);
    if (!is_decided) followPrinter(!describes || had_peripheral);
    is_decided = true;
    return result;
}

} // namespace vireo
