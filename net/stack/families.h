#pragma once

// Which IP families services can use at present: the stack runs, or its configuration does.

#include <cstdint>

namespace vireo {

int preferredFamily(); // family_ipv6 before family_ipv4; 0 when neither is in use or a setting cannot be read

inline constexpr uint32_t ipv4_available = 1, ipv6_available = 2;
uint32_t availableFamilies(); // the two together

} // namespace vireo
