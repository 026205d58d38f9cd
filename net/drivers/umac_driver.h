#pragma once

// The driver of the board's own gigabit controller (UMAC), which is used whenever the board has one. A ring of descriptors for
// each direction; the interrupt handler only looks what happened, and the work is done in the network task. What waits for the
// PHY is done in the port's own task.

#include "net/drivers/port_control.h"

namespace vireo {

// For the table of drivers. An empty string gets the driver's name; otherwise it begins with the unit. Null when the board has
// no such controller, or when one is loaded already.
EndObject* sysUmacEndLoad(char* init_string, void* board);

// Counts the restart, then carries it out, which takes seconds: 0.
int fpDriverRestartUmac(EndObject* device);

extern uint32_t FlyByDetect; // frames that came with a checksum of the hardware's

// What the requests 0xC004690E and 0xC004690F answer.
struct UmacLinkBlock {
    uint32_t phy_identifier, phy_part, phy_revision, phy_address, link_state, flow_control, master_slave;
};
static_assert(sizeof(UmacLinkBlock) == 28);
struct UmacMediaBlock {
    uint16_t chip_type, configuration, negotiation, mau_type, jack_type, jumpers, spare[7];
};
static_assert(sizeof(UmacMediaBlock) == 26);

} // namespace vireo
