#pragma once

// The addresses that a DHCPv6 server has given, as they stand in the data store.

#include "settings/ipv6.h"

#include <cstdint>

namespace vireo {

inline constexpr int most_ipv6_leases = 5;

struct Ipv6Lease {
    uint8_t address[16]; // zeros: a free entry
    uint16_t prefix_length;
    uint8_t unused[2];
    uint32_t preferred, valid; // seconds, from then on
    uint32_t since;            // of the card's up time
};
static_assert(sizeof(Ipv6Lease) == 32);

uint32_t upTimeSeconds();
int32_t secondsLeft(uint32_t lifetime, uint32_t since); // `for_ever` for an endless one

} // namespace vireo
