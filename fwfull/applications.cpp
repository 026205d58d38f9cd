// The services of the print server, in the order in which they start. To add one, add its rows here.

#include "datastore/attributes.h"
#include "diagnostics/diagnostics.h"
#include "discovery/announce/announce.h"
#include "discovery/ddns/ddns.h"
#include "discovery/mdns/mdns.h"
#include "discovery/slp/slp.h"
#include "discovery/syslog/syslog.h"
#include "discovery/wins/wins.h"
#include "firmware/download.h"
#include "firmware/fetch.h"
#include "frontpanel/panel.h"
#include "line/parameter_file.h"
#include "line/telnet_server.h"
#include "net/appletalk/appletalk.h"
#include "net/ipconfig/dhcp_method.h"
#include "net/ipconfig/host_access.h"
#include "net/ipconfig/manager.h"
#include "net/ipv6config/manager.h"
#include "net/ipx/socket.h"
#include "net/llc/llc.h"
#include "net/resolver/resolver_config.h"
#include "net/system_manager.h"
#include "page/page.h"
#include "page/pages.h"
#include "page/print_manager.h"
#include "policy/policy.h"
#include "printerlink/ctm.h"
#include "printerlink/pjl_app.h"
#include "printsvc/appletalk.h"
#include "printsvc/dlc.h"
#include "printsvc/ftp.h"
#include "printsvc/ipp/service.h"
#include "printsvc/lpd.h"
#include "printsvc/lpd_queues.h"
#include "printsvc/netware/advertiser.h"
#include "printsvc/netware/configuration.h"
#include "printsvc/netware/diagnostics.h"
#include "printsvc/netware/direct_mode.h"
#include "printsvc/netware/queue_server.h"
#include "printsvc/netware/remote_printer.h"
#include "printsvc/raw_port.h"
#include "proxy/data_manager.h"
#include "security/dot1x/dot1x.h"
#include "security/sec_utils.h"
#include "security/secure_storage.h"
#include "security/security_task.h"
#include "security/ssl_proxy.h"
#include "snmp/full_agent.h"
#include "snmp/other_services.h"
#include "startup/image_facts.h"
#include "startup/printer_memory.h"
#include "startup/sequence.h"
#include "texts/texts.h"
#include "web/firmware_upload.h"
#include "web/forms/certificates.h"
#include "web/ipp_link.h"
#include "web/printer_facts.h"
#include "web/printer_sync.h"
#include "web/server.h"
#include "webservices/data/data_service.h"
#include "webservices/discovery/discovery.h"
#include "webservices/printing/printing.h"

namespace vireo {

// What management stations see of services that they do not know.
static int showServicesToStations() {
    snmp_services.page_line = [](int line) {
        const auto shown = configPageGetLine(PageKind::all, line, one_column);
        return shown ? shown->text : "";
    };
    snmp_services.page_lines = [] { return static_cast<int>(cKeyConfigPageIndex.get()); };
    snmp_services.lpd_value = lpdQgetValue;
    snmp_services.public_key = [] { return secUtils_getPublicKey(key_device_private_key); };
    snmp_services.decrypt = [](std::string* secret) {
        const auto plain = secUtils_rsaPrivKeyDecrypt(key_device_private_key, *secret);
        if (plain) *secret = *plain;
        return plain.has_value();
    };
    snmp_services.reset_security = secUtils_securityReset;
    return 0;
}

// The stored settings came with another card: its name stands in the certificate.
static int renewCertificateOfAnotherCard() {
    if (zsrCheckCertFixup()) renewCertificateAtStart();
    return 0;
}

// Keys and registrations
static constexpr StartStep ztInitializeAppTable[] = {
    {"web server's settings", createWebSettings}, // which the certificates change
    {"SNMP agent", snmpInit},
    {"what management stations see of the others", showServicesToStations},
    {"secure storage", createSecStorage},
    {"certificates and TLS", vireoSecUtilsInit},
    {"802.1X", dot1xInit},
    {"firewall", startPolicy}, // before anybody can be reached
    {"firewall's catalogue of services", registerBuiltInServices},
    {"IPv6 configuration", vireo_ipv6MgrInit}, // services register with it as they start
    {"IPX", ipxStartup},
    {"NetWare", nwCfgMgrInit},
    {"NetWare announcements", sapNovInit},
    {"NetWare queues", qsInit},
    {"NetWare without queues", directModeInit},
    {"NetWare's remote printer", remotePrinterInit},
    {"LLC", llc_Startup},
    {"DLC printing", llcAppKeys}, // the printer's table of protocols looks for it
    {"AppleTalk", atalkStartup},
    {"AppleTalk printing", atalkPsvrKeys},
    {"host access list", vireoAclInit},
    {"syslog", syslogInit},
    {"multicast DNS", vireo_mdnsinit},
    {"SLP", vireo_slpinit},
    {"WINS", vireo_winsinit},
    {"configuration server's client", vireo_dagpAgentAppInit},
    {"DHCP for manual addresses", vireo_dhcpv4Init},
    {"raw port printing", vireo_p9100init},
    {"LPD printing", lpd_init_vireo},
    {"FTP", vireo_ftpPrintInit},
    {"menu on the printer's panel", vireo_pruiInit},
    {"configuration page", startPages<full_pages>},
    {"telnet", telnetShell_init},
    {"parameter file", parameterFileInit},
    {"IPP", AppIppInit},
    {"IPP on the web server", initIppLink},
    {"firmware on the web server", initFirmwareUpload},
    {"certificate pages", initCertificatePages},
    {"one password for card and printer", initPrinterSync},
    {"discovery by web services", wsdInit},
    {"printing by web services", initWebPrinting},
    {"the device's data by web services", initDataService},
};

// Tasks
static constexpr StartStep ztActivateAppTable[] = {
    {"802.1X", dot1xActivate}, // nobody has a network before
    {"SNMP agent", snmpActv},
    {"languages", nlsInit},
    {"build information", init_build_info},
    {"IPv6 configuration", vireo_ipv6MgrActv},
    {"PJL probe", started<AppPjlStart>},
    {"DLC printing", llcAppInit},
    {"AppleTalk printing", atalkPsvrStartup},
    {"syslog", syslogActv},
    {"NetWare announcements", sapNovActv},
    {"NetWare queues", qsRun},
    {"NetWare without queues", AppDirectModeStart},
    {"NetWare's remote printer", AppRPrinterStart},
    {"NetWare", nwCfgMgrActv}, // starts the others
    {"NetWare diagnostics", nmnwStartup},
    {"NetWare frame types", activeSenseStartup},
    {"firmware download", DownloadManagerInit},
    {"fetching firmware", tftpDownloadInit},
    {"IPP", AppIppStart},
    {"the printer's way into the network", xip2TaskStart},
    {"the printer's table of protocols", started<CTM>},
    {"TLS for local tasks", initSslProxy},
    {"a certificate that came with another card", renewCertificateOfAnotherCard},
    {"the device's identity", vireoSecUtilsActv},
    {"IPv4 configuration", vireo_tcpMgrActv},
    {"system manager", sysMgrActv},
    {"ownership of settings", dataObjAttrLibActv},
    {"multicast DNS", vireo_mdnsactv},
    {"SLP", vireo_slpactv},
    {"WINS", vireo_winsactv},
    {"dynamic DNS", AppDdnsStart},
    {"configuration server's client", vireo_dagpAgentAppActv},
    {"raw port printing", vireo_p9100actv},
    {"LPD printing", lpd_activate_vireo},
    {"FTP", vireo_ftpPrintActv},
    {"menu on the printer's panel", menuInit<full_panel>},
    {"telnet", telnetShell_activate},
    {"name resolver", resolverCfgInit},
    {"discovery by web services", wsdActv},
    {"printing the configuration page", cfgPrintMgrAppInit},
    {"diagnostics", diagAppStartUp},
    {"printing by web services", launchWebPrinting},
    {"the device's data by web services", launchDataService},
    {"what the pages say of the printer", startPrinterFacts},
    {"web server", ewaTaskStart},
};

const Product this_product{
    .initialise = ztInitializeAppTable, .activate = ztActivateAppTable, .port_is_guarded = true};

} // namespace vireo
