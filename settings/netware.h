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

} // namespace vireo
