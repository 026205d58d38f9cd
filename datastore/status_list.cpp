#include "datastore/status_list.h"

#include "datastore/dm.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace vireo {

namespace {

constexpr size_t most_warnings = 7;
constexpr uint32_t last_of_first_class = 239, last_code = 255;
constexpr uint32_t first_dhcp_error = 85, last_dhcp_error = 88;

using Warnings = std::vector<warn_node>; // the lowest code first
Warnings WarningListIPv4, WarningListIPv6;

Warnings* listOf(Key key) {
    if (key == key_ipv4_status) return &WarningListIPv4;
    if (key == key_ipv6_status) return &WarningListIPv6;
    return nullptr;
}

void publish(Key key, const Warnings& warnings) {
    const warn_node first = warnings.empty() ? warn_node{} : warnings.front();
    dmSetStruct(key, &first, sizeof first);
}

} // namespace

int statusWarnX(Key key, uint32_t code, const char* text) {
    Warnings* warnings = listOf(key);
    if (!warnings) {
        dmSetUint32(key, code);
        return 0;
    }
    const auto place = std::lower_bound(warnings->begin(), warnings->end(), code,
                                        [](const warn_node& warning, uint32_t c) { return warning.code < c; });
    const bool known = place != warnings->end() && place->code == code;
    if (known || warnings->size() >= most_warnings) return 0;

    warn_node warning{code, ""};
    if (text) std::strncpy(warning.text, text, sizeof warning.text - 1);
    const bool is_first = place == warnings->begin();
    warnings->insert(place, warning);
    if (is_first) publish(key, *warnings);
    return 0;
}

int statusWarn(Key key, uint32_t code) {
    return statusWarnX(key, code, nullptr);
}

int statusClearRange(Key key, uint32_t low, uint32_t high) {
    Warnings* warnings = listOf(key);
    if (!warnings) {
        dmSetUint32(key, 0);
        return 0;
    }
    const auto in_range = [&](const warn_node& warning) { return warning.code >= low && warning.code <= high; };
    if (std::erase_if(*warnings, in_range) > 0) publish(key, *warnings);
    return 0;
}

int statusClear(Key key, uint32_t code) {
    if (code >= last_code) return -1;
    return statusClearRange(key, code,
                            code > 0 && code <= last_of_first_class ? last_of_first_class : last_code);
}

bool statWarnIsDhcpErrorCode(uint32_t code) {
    return code >= first_dhcp_error && code <= last_dhcp_error;
}

} // namespace vireo
