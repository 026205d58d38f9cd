#pragma once

// The device enters its name into the DNS, and its address into the reverse zone, when that is switched on (RFC 2136). What was
// there under the same name goes.

#include <cstdint>
#include <optional>
#include <string>

namespace vireo {

int AppDdnsStart(); // the task

struct DdnsEntry {
    std::string host, domain;
    uint32_t address = 0, mask = 0;
};
std::string ddnsNameUpdate(uint16_t id, const DdnsEntry& entry);    // the name's address
std::string ddnsAddressUpdate(uint16_t id, const DdnsEntry& entry); // the address's name

} // namespace vireo
