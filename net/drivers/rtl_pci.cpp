// Where the RTL8139C+ is on the PCI bus, and whether it is fit for use.

#include "net/drivers/rtl_chip.h"
#include "net/drivers/rtl_driver.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"

#include <string>

namespace vireo {

namespace {

struct Chip {
    uint16_t vendor, device;
};
constexpr Chip rtl81x9Brds[] = {{0x10EC, 0x8129}, {rtl8139::pci_vendor, rtl8139::pci_device}, {0x90EC, 0x8139}};

constexpr int configuration_command = 0x04, configuration_status = 0x06, configuration_cache_line = 0x0C,
              configuration_latency = 0x0D;
constexpr uint16_t bus_master = 4;
constexpr uint8_t latency = 0xF0;

bool find(int unit, RtlPlace& place) {
    int device, function;
    for (const Chip& chip : rtl81x9Brds) {
        if (pciFindDevice(chip.vendor, chip.device, unit, &place.bus, &device, &function) != 0) continue;
        printf("sysRtlPciInit: vid:did(0x%x:0x%x), Realtek device found!\n", chip.vendor, chip.device);
        place.registers = pciGetBaseAddress(place.bus, 0);
        place.vector = pciGetVector(place.bus);
        return true;
    }
    printf("sysRtlPciInit: pciFindDevice: Device NOT found!!! - Aborting...\n");
    return false;
}

void printFailure(const char* reason) {
    const std::string line = std::string(43, '!') + "\n", frame = line + line;
    printf("%s!!!!   Realtek MAC/PHY Selftest Failed !!!!\n%s\n%s", frame.c_str(), reason, frame.c_str());
}

} // namespace

RtlPlace rtl_places[rtl_units];

int sysRtlPciInit(int unit) {
    RtlPlace& place = rtl_places[unit];
    if (!find(unit, place)) return 0;
    const int bus = place.bus;
    uint16_t command = 0;
    pciConfigInWord(bus, 0, 0, configuration_command, &command);
    pciConfigOutWord(bus, 0, 0, configuration_command, command | bus_master);
    pciConfigOutByte(bus, 0, 0, configuration_latency, latency);

    constexpr int test_memory = 614400;
    void* memory = cacheDmaMalloc(test_memory);
    if (!memory) {
        printFailure("(cacheDmaMalloc failure)");
        return 0;
    }
    const int result = rtlPerformSelftest(memory, test_memory, place.registers, place.vector);
    cacheDmaFree(memory);
    if (result != 0) {
        printFailure("(rtlPerformSelftest failure)");
        return 0;
    }
    printf("Realtek MAC/PHY Selftest OK\n");
    return 1;
}

void clearPciError(int bus) {
    uint16_t status = 0;
    pciConfigInWord(bus, 0, 0, configuration_status, &status);
    pciConfigOutWord(bus, 0, 0, configuration_status, status); // error bits go when they are written back
}

void setUpPciBursts(int bus) {
    pciConfigOutByte(bus, 0, 0, configuration_cache_line, 0);
}

} // namespace vireo
