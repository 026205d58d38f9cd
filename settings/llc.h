#pragma once

// DLC/LLC: printing by the hardware address alone.

#include "settings/setting.h"

#include <cstdint>

namespace vireo {

// To the letter of IEEE 802.2: fewer tries, and no new start after them
inline constexpr Setting<bool> key_llc_strict{0x88040004};

enum LlcPrintState : uint32_t {
    llc_print_idle = 1,
    llc_print_listens = 2,
    llc_print_connected = 3,
    llc_print_finishes = 6, // the host has gone, and the printer still prints
    llc_print_no_cable = 7
};
inline constexpr Setting<LlcPrintState> key_llc_print_state{0x08040000};
inline constexpr Key key_llc_host = 0x10040002; // the station that prints; zeros when there is none
inline constexpr Setting<uint32_t> key_llc_tries{0x08040001}, key_llc_bad_frames{0x08040003};
enum LlcPackage : uint32_t { llc_available = 1, llc_unavailable = 2 };
inline constexpr Setting<LlcPackage> key_llc_package{0x080900DC}; // some printers do without

// The stack's switch: what its users follow, whether it is in use at all, and where they acknowledge
inline constexpr Key key_llc_state = 0x08090002, key_llc_protocol = 0x0809000A,
                     key_llc_acknowledgement = 0x08090006;

} // namespace vireo
