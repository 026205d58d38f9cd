// The services of the reduced print server, in the order in which they start.

#include "firmware/download.h"
#include "firmware/fetch.h"
#include "frontpanel/panel.h"
#include "fwlite/random_seed.h"
#include "net/ipconfig/host_access.h"
#include "net/ipconfig/manager.h"
#include "net/ipconfig/value_origins.h"
#include "net/system_manager.h"
#include "page/pages.h"
#include "printsvc/ftp.h"
#include "snmp/lite_agent.h"
#include "startup/image_facts.h"
#include "startup/port_access.h"
#include "startup/sequence.h"
#include "texts/texts.h"

namespace vireo {

// Keys and registrations
static constexpr StartStep ztInitializeAppTable[] = {
    {"random numbers", initRandomSeed},
    {"who has set which value", startValueOrigins},
    {"SNMP agent", snmpLiteInit},
    {"firmware by FTP", vireo_ftpDownloadInit},
    {"menu on the printer's panel", vireo_pruiInit},
    {"configuration page", startPages<reduced_pages>},
    {"host access list", vireoAclInit},
};

// Tasks
static constexpr StartStep ztActivateAppTable[] = {
    {"SNMP agent", snmpLiteActv},
    {"languages", nlsInit},
    {"build information", init_build_info},
    {"firmware download", DownloadManagerInit},
    {"fetching firmware", tftpDownloadInit},
    {"FTP", vireo_ftpPrintActv},
    {"network port", openPortWhenLinked},
    {"menu on the printer's panel", menuInit<reduced_panel>},
    {"system manager", sysMgrActv},
    {"IPv4 configuration", vireo_tcpMgrActv},
};

const Product this_product{.initialise = ztInitializeAppTable,
                           .activate = ztActivateAppTable,
                           .network = NetworkKind::lite,
                           .wakes_printer_to_end = false};

} // namespace vireo
