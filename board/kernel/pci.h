#pragma once

// The card's PCI bus. A device model derives from PciDevice and is plugged in before the system starts; its
// driver finds it by vendor and device number and reaches its registers through a mapped address.

#include <cstdint>

namespace kernel {

class PciDevice {
public:
    virtual ~PciDevice() = default;
    uint16_t vendor = 0, device = 0;
    int vector = 0; // the interrupt it raises

    // Registers, by byte offset in the device's one memory window; width is 1, 2 or 4 bytes.
    virtual uint32_t readRegister(uint32_t offset, int width) = 0;
    virtual void writeRegister(uint32_t offset, int width, uint32_t value) = 0;
    // Configuration space, for what a device has beyond its numbers and its window.
    virtual uint32_t readConfiguration(uint32_t, int) { return 0; }
    virtual void writeConfiguration(uint32_t, int, uint32_t) {}
};

void plugPciDevice(PciDevice& device); // it must outlive the card

int findPciDevice(uint16_t vendor, uint16_t device, int index); // a handle above 0, or -1
uint32_t pciWindow(int handle);                                 // where the registers are mapped; 0: bad handle
int pciVector(int handle);                                      // -1: bad handle
uint32_t readPciConfiguration(int handle, uint32_t offset, int width);
void writePciConfiguration(int handle, uint32_t offset, int width, uint32_t value);

// Register access by mapped address. An address where no device is reads as all ones.
uint32_t readRegister(uint32_t address, int width);
void writeRegister(uint32_t address, int width, uint32_t value);

} // namespace kernel
