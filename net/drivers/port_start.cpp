// The one Ethernet driver: which of them the board needs, its keys, and the stack on top of it.

#include "net/capture/capture.h"
#include "net/drivers/port_objects.h"
#include "net/drivers/rtl_driver.h"
#include "net/drivers/umac_control.h"
#include "net/drivers/umac_driver.h"
#include "net/sockets/mac_socket.h"
#include "net/stack/boot_record.h"
#include "net/stack/interface.h"
#include "net/stack/stack_start.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

namespace vireo {
namespace {

struct EndDevice {
    int unit;
    EndLoad load;
    const char* init_string;
    bool loan;
    bool processed; // or not to be used on this board
};
EndDevice endDevTbl[] = {{0, sysRtlEndLoad, "", true, false}, {1, sysUmacEndLoad, "", true, false}};
enum DriverRow { rtl_row, umac_row };

const char* pDevName = nullptr; // the device that the protocols attach to
int uNum = 0;
bool netAttachFlag = false;

bool hasUmacController() {
    int bus, number, function;
    return pciFindDevice(umac::pci_vendor, umac::pci_device, 0, &bus, &number, &function) == 0;
}

void ztCreateFpDMKeys() {
    initFpDm();
    createFpDmStartupObjects(1);
    createFpEnetDmObjects();
}

// There is always one port, whichever controller it has.
void ztCreateFpCommonDMKeys(EndObject* device, int row) {
    addFpCookieListObjs(device, network_type_ethernet, row);
    createFpDmObjects(1);
}

void loadDriver(EndDevice& entry, int row) {
    ztCreateFpDMKeys();
    EndObject* device = muxDevLoad(entry.unit, entry.load, entry.init_string, entry.loan, nullptr);
    if (!device) {
        printf("muxDevLoad failed for device entry %d!\n", row);
        return;
    }
    if (g_endLoad) {
        sysBootParams.unit = uNum = 1;
        std::snprintf(sysBootParams.device, sizeof sysBootParams.device, "%s", device->name);
    }
    ztCreateFpCommonDMKeys(device, row);
    if (muxDevStart(device) < 0) {
        printf("muxDevStart failed for entry %d!\n", row);
    } else {
        entry.processed = true;
    }
}

void usrNetEndLibInit() {
    g_endLoad = hasUmacController();
    endDevTbl[g_endLoad ? rtl_row : umac_row].processed = true;
    installedDriverIndex = 0;
    for (int row = rtl_row; row <= umac_row; ++row) {
        if (endDevTbl[row].processed) continue;
        loadDriver(endDevTbl[row], row);
        ++installedDriverIndex;
    }
}

// Without the port's own driver, the boot record may name a device and unit to fall back on, as in "eth0".
void fallBack() {
    sysBootParams.unit = 0;
    char* const other = sysBootParams.other;
    pDevName = other[0] ? other : nullptr;
    char* digit = other;
    while (*digit && !std::isdigit(static_cast<unsigned char>(*digit)))
        ++digit;
    if (!*digit) return;
    sysBootParams.unit = uNum = std::atoi(digit);
    *digit = 0;
}

void usrNetIpAttachCommon(const char* device, int unit, const char* protocol, int (*attach)(int, const char*)) {
    if (!endFindByName(device, unit)) {
        fallBack();
        device = pDevName;
        unit = uNum;
    }
    if (!device) {
        printf("usrNetIpAttachCommon: unknown network device\n");
        return;
    }
    if (!attach) return;
    if (attach(unit, device) != 0) {
        printf("Failed to attach to device %s%d\n", device, unit);
        return;
    }
    netAttachFlag = true;
    printf("Attached %s interface to %s unit %d\n", protocol, device, unit);
}

void usrNetDevStart(NetworkKind kind) {
    pDevName = sysBootParams.device;
    uNum = sysBootParams.unit;
    usrNetEndLibInit();
    bpfDrv();
    if (!std::strncmp(sysBootParams.device, "ppp", 3)) {
        printf("\nError: PPP not included.\n");
        return;
    }
    if (pDevName) usrNetIpAttachCommon(pDevName, uNum, "IPv4", ipAttach);
    if (pDevName && kind == NetworkKind::full) usrNetIpAttachCommon(pDevName, uNum, "IPv6", ip6Attach);
}

int ztNetProtoInit(NetworkKind kind) {
    if (kind == NetworkKind::full) netmac_init();
    return 0;
}

} // namespace

int usrFacilitiesInit(NetworkKind kind) {
    usrNetDevStart(kind);
    ztNetProtoInit(kind);
    printf("Facilities init!\n");
    return 0;
}

int ftpTransientFatal(int reply) {
    return reply == 421 || (reply >= 450 && reply <= 452);
}

} // namespace vireo
