#pragma once

// The card introduces itself to a configuration server: it finds the server by a configured address or in the DNS, connects with
// TLS, says in one record what it is, and reads the verdict.

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

int vireo_dagpAgentAppInit(); // settings
int vireo_dagpAgentAppActv(); // the task

struct Announcement {
    std::string product, factory_address, own_address, serial_number;
    std::optional<std::string> host_name;       // left out when it cannot be read
    std::optional<std::string> password_digest; // only for a server that has proved who it is
};
std::string announcementRecord(const Announcement& announcement); // "" when something is missing or too long
std::string passwordDigest(std::string_view password);

} // namespace vireo
