#include "board/kernel/pci.h"

#include <gtest/gtest.h>

namespace {

struct Recorder : kernel::PciDevice {
    uint32_t offset = 0, value = 0;
    Recorder(uint16_t number, int line) {
        vendor = 0x1234;
        device = number;
        vector = line;
    }
    uint32_t readRegister(uint32_t where, int) override { return 0xABCD0000 | where; }
    void writeRegister(uint32_t where, int, uint32_t what) override {
        offset = where;
        value = what;
    }
};

} // namespace

TEST(Pci, ReachesEachDeviceThroughItsWindow) {
    static Recorder first(1, 5), second(1, 6), other(2, 7);
    for (Recorder* device : {&first, &second, &other})
        kernel::plugPciDevice(*device);

    const int handle = kernel::findPciDevice(0x1234, 1, 1);
    EXPECT_EQ(kernel::pciVector(handle), 6);
    const uint32_t window = kernel::pciWindow(handle);
    kernel::writeRegister(window + 0x37, 1, 0x1FF);
    EXPECT_EQ(second.offset, 0x37u);
    EXPECT_EQ(second.value, 0xFFu);
    EXPECT_EQ(first.offset, 0u);
    EXPECT_EQ(kernel::readRegister(window + 4, 2), 4u);

    EXPECT_EQ(kernel::readPciConfiguration(handle, 0, 4), 0x00011234u);
    EXPECT_EQ(kernel::readPciConfiguration(handle, 2, 2), 1u);
    EXPECT_EQ(kernel::readPciConfiguration(handle, 0x10, 4), window);
    EXPECT_EQ(kernel::readPciConfiguration(handle, 0x3C, 1), 6u);
}

TEST(Pci, AnswersWithAllOnesWhereNothingIs) {
    EXPECT_EQ(kernel::findPciDevice(0x1234, 9, 0), -1);
    EXPECT_EQ(kernel::findPciDevice(0x1234, 1, 2), -1);
    EXPECT_EQ(kernel::pciWindow(99), 0u);
    EXPECT_EQ(kernel::pciVector(-1), -1);
    EXPECT_EQ(kernel::readPciConfiguration(99, 0, 2), 0xFFFFu);
    EXPECT_EQ(kernel::readRegister(0, 4), 0xFFFFFFFFu);
    kernel::writeRegister(0xFFFFFFFF, 4, 1);
}
