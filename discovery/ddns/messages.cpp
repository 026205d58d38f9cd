#include "discovery/ddns/ddns.h"

#include "platform/bytes.h"

#include <string_view>

namespace vireo {

namespace {

enum Type : uint16_t { type_address = 1, type_zone = 6, type_name = 12 };
enum Class : uint16_t { class_internet = 1, class_all = 255 }; // of a record to delete: whatever there is
constexpr uint16_t opcode_update = 0x2800;
constexpr uint32_t time_to_live = 15;
const std::string pointer_to_zone("\xC0\x0C");

std::string word(uint32_t value) {
    return {static_cast<char>(value >> 8), static_cast<char>(value)};
}

std::string name(std::string_view dotted) { // without the zero byte
    std::string labels;
    while (!dotted.empty()) {
        const std::string_view label = dotted.substr(0, dotted.find('.'));
        if (!label.empty()) labels.append(1, static_cast<char>(label.size())).append(label);
        dotted.remove_prefix(label.size() < dotted.size() ? label.size() + 1 : label.size());
    }
    return labels;
}

std::string reverse(uint32_t address, int octets) {
    std::string dotted;
    for (int i = octets - 1; i >= 0; --i)
        dotted += std::to_string(address >> 8 * i & 0xFF) + '.';
    return name(dotted + "in-addr.arpa") + '\0';
}

// Takes out what the owner has of this type, and puts the new data in: both or nothing.
std::string update(uint16_t id, const std::string& zone, const std::string& owner, Type type,
                   const std::string& data) {
    const std::string header = word(id) + word(opcode_update) + word(1) + word(0) + word(2) + word(0);
    return header + zone + word(type_zone) + word(class_internet) + //
           owner + word(type) + word(class_all) + word(0) + word(0) + word(0) + owner + word(type) +
           word(class_internet) + word(0) + word(time_to_live) + word(static_cast<uint32_t>(data.size())) +
           data;
}

} // namespace

std::string ddnsNameUpdate(uint16_t id, const DdnsEntry& entry) {
    const std::string address(reinterpret_cast<const char*>(&entry.address), sizeof entry.address);
    return update(id, name(entry.domain) + '\0',
                  static_cast<char>(entry.host.size()) + entry.host + pointer_to_zone, type_address, address);
}

std::string ddnsAddressUpdate(uint16_t id, const DdnsEntry& entry) {
    int zone_octets = 0;
    while (zone_octets < 3 && entry.mask >> 8 * zone_octets & 0xFF)
        ++zone_octets;
    return update(id, reverse(entry.address, zone_octets), reverse(entry.address, 4), type_name,
                  static_cast<char>(entry.host.size()) + entry.host + name(entry.domain) + '\0');
}

} // namespace vireo
