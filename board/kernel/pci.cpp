#include "board/kernel/pci.h"

#include <cassert>
#include <cstddef>
#include <vector>

namespace kernel {

namespace {

// Below any place where the card's memory may lie, so that no address means both.
constexpr uint32_t first_window = 0x0800'0000, window_size = 0x1'0000;

// The part of the configuration space that is the same for every device.
constexpr uint32_t configuration_identity = 0x00, configuration_window = 0x10, configuration_interrupt = 0x3C;

std::vector<PciDevice*> slots; // a device's handle is its place, counted from 1

PciDevice* find(int handle) {
    return handle >= 1 && handle <= static_cast<int>(slots.size()) ? slots[static_cast<size_t>(handle - 1)]
                                                                   : nullptr;
}

bool isWidth(int width) {
    return width == 1 || width == 2 || width == 4;
}

uint32_t allOnes(int width) {
    return width == 4 ? ~0u : (1u << 8 * width) - 1;
}

} // namespace

void plugPciDevice(PciDevice& device) {
    slots.push_back(&device);
}

int findPciDevice(uint16_t vendor, uint16_t device, int index) {
    for (size_t slot = 0; slot < slots.size(); ++slot)
        if (slots[slot]->vendor == vendor && slots[slot]->device == device && index-- == 0)
            return static_cast<int>(slot + 1);
    return -1;
}

uint32_t pciWindow(int handle) {
    return find(handle) ? first_window + static_cast<uint32_t>(handle - 1) * window_size : 0;
}

int pciVector(int handle) {
    const PciDevice* device = find(handle);
    return device ? device->vector : -1;
}

uint32_t readPciConfiguration(int handle, uint32_t offset, int width) {
    assert(isWidth(width));
    PciDevice* device = find(handle);
    if (!device) return allOnes(width);
    uint32_t word;
    switch (offset & ~3u) {
    case configuration_identity:
        word = static_cast<uint32_t>(device->device) << 16 | device->vendor;
        break;
    case configuration_window:
        word = pciWindow(handle);
        break;
    case configuration_interrupt:
        word = static_cast<uint32_t>(device->vector);
        break;
    default:
        return device->readConfiguration(offset, width) & allOnes(width);
    }
    return word >> 8 * (offset & 3) & allOnes(width);
}

void writePciConfiguration(int handle, uint32_t offset, int width, uint32_t value) {
    assert(isWidth(width));
    if (PciDevice* device = find(handle)) device->writeConfiguration(offset, width, value);
}

// --------------------------------------------------------------------------------------------------- registers

static PciDevice* deviceAt(uint32_t address) {
    return address < first_window ? nullptr
                                  : find(static_cast<int>((address - first_window) / window_size) + 1);
}

uint32_t readRegister(uint32_t address, int width) {
    assert(isWidth(width));
    PciDevice* device = deviceAt(address);
    return device ? device->readRegister((address - first_window) % window_size, width) & allOnes(width)
                  : allOnes(width);
}

void writeRegister(uint32_t address, int width, uint32_t value) {
    assert(isWidth(width));
    if (PciDevice* device = deviceAt(address))
        device->writeRegister((address - first_window) % window_size, width, value & allOnes(width));
}

} // namespace kernel
