#pragma once

// NetWare's settings, and the state of IPX.

#include "datastore/setting.h"

#include <cstdint>

namespace vireo {

enum IpxState : uint32_t {
    ipx_off = 0,
    ipx_sensing = 1,
    ipx_known = 2
}; // the last: the number of a network is known
inline constexpr Setting<IpxState> key_ipx_state{0x08038001};
inline constexpr Setting<bool> key_ipx_sensing_rests{
    0x08039000}; // false while the card asks for the numbers of its networks

inline constexpr Setting<std::string> key_netware_unit_name{0x58030037};

} // namespace vireo
