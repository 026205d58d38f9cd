#pragma once

// What there is to know of device and firewall, as one XML document (a device ticket), and changes of it that come as another (an
// intent ticket). Both see the data store as the caller's role may.

#include "datastore/tm.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

enum class DevicePart { information, configuration, metrics, services, status, everything };

// Nothing when something cannot be read.
std::optional<std::string> readDeviceData(uint32_t role, DevicePart part);

struct IntentResult {
    bool is_processed; // what came of it tells the text, a response ticket; else the text says why not
    std::string text;
};
IntentResult changeDeviceData(uint32_t role, std::string_view intent_ticket);

// ------------------------------------------------------------------------------------------------------------- services

// A web service of the device, as the document lists it.
struct DeviceService {
    std::string id, urn, name, version, type, location, description, support, state, entry_point, wsdl;
};
int addDeviceService(const DeviceService& service); // 0, or -1 when there is one with that id
void removeDeviceService(std::string_view id);

} // namespace vireo
