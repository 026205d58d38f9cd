#pragma once

// The device enters its name into the DNS, and its address into the reverse zone, when that is switched on (RFC 2136). What was
// there under the same name goes, and so does what the device entered before.

#include <cstdint>
#include <optional>
#include <string>

namespace vireo {

int AppDdnsStart(); // the task

struct DdnsEntry {
    std::string host, domain;
    uint32_t address = 0, mask = 0;
    bool operator==(const DdnsEntry&) const = default;
};
enum class DdnsChange { enter, take_out };
// The name's address, and the address's name
std::string ddnsNameUpdate(uint16_t id, const DdnsEntry& entry, DdnsChange change = DdnsChange::enter);
std::string ddnsAddressUpdate(uint16_t id, const DdnsEntry& entry, DdnsChange change = DdnsChange::enter);

} // namespace vireo
