#include "discovery/ddns/ddns.h"

#include "platform/bytes.h"

#include <string_view>

namespace vireo {

namespace {

enum Type : uint16_t { type_address = 1, type_zone = 6, type_name = 12 };
// To delete: one record, or whatever there is
enum Class : uint16_t { class_internet = 1, class_one = 254, class_all = 255 };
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

std::string record(const std::string& owner, Type type, Class class_, const std::string& data) {
    return owner + word(type) + word(class_) + word(0) + word(class_ == class_internet ? time_to_live : 0) +
           word(static_cast<uint32_t>(data.size())) + data;
}

// To enter data takes out what the owner has of this type, and puts the new data in: both or nothing.
std::string update(uint16_t id, DdnsChange change, const std::string& zone, const std::string& owner, Type type,
                   const std::string& data) {
    const bool enters = change == DdnsChange::enter;
    const std::string header =
        word(id) + word(opcode_update) + word(1) + word(0) + word(enters ? 2 : 1) + word(0);
    return header + zone + word(type_zone) + word(class_internet) +
           (enters ? record(owner, type, class_all, "") + record(owner, type, class_internet, data)
                   : record(owner, type, class_one, data));
}

} // namespace

std::string ddnsNameUpdate(uint16_t id, const DdnsEntry& entry, DdnsChange change) {
    const std::string address(reinterpret_cast<const char*>(&entry.address), sizeof entry.address);
    return update(id, change, name(entry.domain) + '\0',
                  static_cast<char>(entry.host.size()) + entry.host + pointer_to_zone, type_address, address);
}

std::string ddnsAddressUpdate(uint16_t id, const DdnsEntry& entry, DdnsChange change) {
    int zone_octets = 0;
    while (zone_octets < 3 && entry.mask >> 8 * zone_octets & 0xFF)
        ++zone_octets;
    return update(id, change, reverse(entry.address, zone_octets), reverse(entry.address, 4), type_name,
                  static_cast<char>(entry.host.size()) + entry.host + name(entry.domain) + '\0');
}

} // namespace vireo
