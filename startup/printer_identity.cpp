#include "startup/printer_identity.h"

#include "datastore/dm.h"
#include "net/ipconfig/server_reply.h"
#include "printerlink/pml_access.h"
#include "settings/dhcp.h"
#include "settings/printer.h"

#include <algorithm>
#include <cctype>

namespace vireo {

namespace {

constexpr uint32_t serial_number_object[] = {1, 1, 3, 3};
constexpr uint32_t patience = 30'000'000; // microseconds

std::string serialNumber() {
    std::string serial = pmlAccessText(serial_number_object, patience).value_or("");
    std::erase_if(serial, [](unsigned char c) { return !std::isalnum(c); });
    return serial;
}

const char* typeOf(const std::string& model) {
    for (const char* type : {"MFP", "Scanlink"})
        if (model.find(type) != std::string::npos) return type;
    return "Printer";
}

} // namespace

bool makeDhcpUserClass() {
    const std::string serial = serialNumber();
    if (serial.empty()) return false;
    const std::string model = dmGetText(key_printer_model).substr(0, 74);
    std::string user_class = userClass(typeOf(model), model, serial);
    constexpr size_t room = 83; // of its key, without the length in front and the end
    user_class.resize(std::min(user_class.size(), room));
    user_class.insert(user_class.begin(), static_cast<char>(user_class.size()));
    dmSetString(key_user_class, user_class.c_str());
    if (!validateUserClassData(user_class)) return false;
    dmSetUint32(key_user_class_ready, 1);
    return true;
}

} // namespace vireo
