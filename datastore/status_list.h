#pragma once

// Conditions that a person should see: a failed DHCP request, an address that two hosts use, a bad file from a server.
// Modules raise them as numbers on a status key. The two keys of the IP configuration remember up to seven at once and show
// the most important one, which has the lowest number; clearing it brings up the next. Any other key shows the last.

#include "settings/key.h"

namespace vireo {

inline constexpr Key key_ipv4_status = 0x104D0022, key_ipv6_status = 0x104D002D;

struct warn_node { // the value of those two keys
    uint32_t code;
    char text[32];
};
static_assert(sizeof(warn_node) == 36);

// All return 0.
int statusWarn(Key key, uint32_t code);
int statusWarnX(Key key, uint32_t code, const char* text); // the text is cut to 31 characters
int statusClearRange(Key key, uint32_t low, uint32_t high);

// Clears the code and all above it in its class: 1 to 239, or 240 to 254; 0 clears everything. -1 for a higher code.
int statusClear(Key key, uint32_t code);

bool statWarnIsDhcpErrorCode(uint32_t code);

} // namespace vireo
