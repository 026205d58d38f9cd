#include "board/kernel/pci.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"

namespace vireo {

int pciFindDevice(int vendor, int device, int index, int* bus, int* device_number, int* function) {
    printf("pciFindDevice: vendorId(0x%x), deviceId(0x%x)\n", static_cast<unsigned>(vendor),
           static_cast<unsigned>(device));
    const int found =
        kernel::findPciDevice(static_cast<uint16_t>(vendor), static_cast<uint16_t>(device), index);
    *bus = found < 0 ? 0 : found;
    *device_number = *function = 0;
    printf("pciFindDevice: id(0x%x), pBusNo(%p), pDeviceNo(%p), pFuncNo(%p), *pBusNo(0x%x), *pDeviceNo(0x%x), "
           "*pFuncNo(0x%x)\n",
           static_cast<unsigned>(found), static_cast<void*>(bus), static_cast<void*>(device_number),
           static_cast<void*>(function), static_cast<unsigned>(*bus), static_cast<unsigned>(*device_number),
           static_cast<unsigned>(*function));
    return found < 0 ? -1 : 0;
}

uint32_t pciGetBaseAddress(int bus, int) {
    printf("pciGetBaseAddress: busNo(0x%x)\n", static_cast<unsigned>(bus));
    const uint32_t base = kernel::pciWindow(bus);
    printf("pciGetBaseAddress: base(0x%x)\n", base);
    return base;
}

int pciGetVector(int bus) {
    return kernel::pciVector(bus);
}

template<class Value>
static int configIn(int bus, int offset, Value* value) {
    *value = static_cast<Value>(
        kernel::readPciConfiguration(bus, static_cast<uint32_t>(offset), static_cast<int>(sizeof(Value))));
    return 0;
}
template<class Value>
static int configOut(int bus, int offset, Value value) {
    kernel::writePciConfiguration(bus, static_cast<uint32_t>(offset), static_cast<int>(sizeof(Value)), value);
    return 0;
}

int pciConfigInByte(int bus, int, int, int offset, uint8_t* value) {
    return configIn(bus, offset, value);
}
int pciConfigInWord(int bus, int, int, int offset, uint16_t* value) {
    return configIn(bus, offset, value);
}
int pciConfigInLong(int bus, int, int, int offset, uint32_t* value) {
    return configIn(bus, offset, value);
}
int pciConfigOutByte(int bus, int, int, int offset, uint8_t value) {
    return configOut(bus, offset, value);
}
int pciConfigOutWord(int bus, int, int, int offset, uint16_t value) {
    return configOut(bus, offset, value);
}
int pciConfigOutLong(int bus, int, int, int offset, uint32_t value) {
    return configOut(bus, offset, value);
}

} // namespace vireo
