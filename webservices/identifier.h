#pragma once

// What web services call devices, services, messages and sessions by.

#include "settings/key.h"

#include <cstdint>
#include <span>
#include <string>

namespace vireo {

struct StationAddress {
    uint32_t length;
    uint8_t bytes[8];

    std::span<const uint8_t> digits() const { return {bytes, length < sizeof bytes ? length : sizeof bytes}; }
};
StationAddress stationAddress(Key record); // zeros when there is none

std::string newIdentifier(); // of 36 characters: random ones, and the card's own address at the end

} // namespace vireo
