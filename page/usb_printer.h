#pragma once

// What is known of a printer that hangs on USB, for the configuration page and the web pages.

#include <string>

namespace vireo {

struct UsbDeviceInfo {
    std::string manufacturer, model, languages,
        mode; // texts for people; the first three are the printer's own words
};
UsbDeviceInfo usbGetDeviceInfo(int port, int language);

} // namespace vireo
