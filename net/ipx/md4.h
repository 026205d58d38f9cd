#pragma once

// One step of MD4. NetWare signs packets with a state that goes on from each packet to the next, so the whole sum is of no use there.

#include <array>
#include <cstdint>

namespace vireo {

using Md4State = std::array<uint8_t, 16>;
using Md4Block = std::array<uint8_t, 64>;
inline constexpr Md4State md4_start{0x01, 0x23, 0x45, 0x67, 0x89, 0xAB, 0xCD, 0xEF,
                                    0xFE, 0xDC, 0xBA, 0x98, 0x76, 0x54, 0x32, 0x10};
Md4State md4Step(const Md4State& state, const Md4Block& block);

} // namespace vireo
