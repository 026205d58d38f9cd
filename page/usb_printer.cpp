#include "page/usb_printer.h"

#include "datastore/dm.h"
#include "settings/printer.h"
#include "texts/texts.h"

namespace vireo {

namespace {

// The devices behind the port's hub: how many there are, and for each its port and whether it is there.
constexpr Key key_devices = 0x080D0001, key_device_port = 0x080D0003, key_device_present = 0x080D0004;
constexpr Key key_device_manufacturer = 0x180D0006, key_device_model = 0x180D0005,
              key_device_commands = 0x180D0007;

enum Attachment : uint32_t {
    behind_hub = 1,
    one_way = 2,
    both_ways = 3,
    mlc = 4,
    ieee_1284_4 = 5,
    other = 6,
    starting = 0xFF
};

std::string known(Key key, int index, int language) {
    const std::string text = dmGetText(key, index);
    return text.empty() ? nlsGetString(text_unknown, language) : text;
}

int cfgPageFindNextUsbDevice(int from) {
    const int devices = int(dmGetUint32D(key_devices, 0));
    for (int device = from + 1; device <= devices; ++device)
        if (dmGetUint32D(key_device_present, 0, device)) return device;
    return 0;
}

std::string modeText(uint32_t attachment, int language) {
    switch (attachment) {
    case one_way:
        return nlsGetString(text_unidirectional, language);
    case both_ways:
        return nlsGetString(text_bidirectional, language);
    case mlc:
        return "MLC";
    case ieee_1284_4:
        return "IEEE 1284.4";
    case other:
        return nlsGetString(text_other, language);
    case starting:
        return nlsGetString(text_initializing, language);
    default:
        return nlsGetString(text_unknown, language);
    }
}

} // namespace

UsbDeviceInfo usbGetDeviceInfo(int port, int language) {
    const uint32_t attachment = dmGetUint32D(key_attachment, 0, port);
    if (attachment != behind_hub)
        return {known(key_port_manufacturer, port, language), known(key_port_model, port, language),
                known(key_port_commands, port, language), modeText(attachment, language)};
    int device = cfgPageFindNextUsbDevice(0);
    while (device && dmGetUint32D(key_device_port, 0, device) != uint32_t(port))
        device = cfgPageFindNextUsbDevice(device);
    const std::string unknown = nlsGetString(text_unknown, language);
    if (!device) return {"Device Not Found", unknown, unknown, unknown};
    return {known(key_device_manufacturer, device, language), known(key_device_model, device, language),
            known(key_device_commands, device, language), nlsGetString(text_usb_device, language)};
}

} // namespace vireo
