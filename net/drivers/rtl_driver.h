#pragma once

// The driver of the RTL8139C+ 10/100 Mbit/s controller, for boards without the UMAC controller. It keeps the chip in C+
// mode, with a ring of descriptors for each direction. The interrupt handler takes back what was sent; received frames wait
// for the network task, and all that takes longer for the port's own (net/drivers/port_task.h).

#include "net/drivers/port_control.h"

namespace vireo {

// For the table of drivers. An empty string gets the driver's name; otherwise it begins with the unit. Null when there is no
// such chip or its self-test fails.
EndObject* sysRtlEndLoad(char* init_string, void* board);

// The same for a chip that is known to work, with everything about it in the string (see `rtlInitParse`).
EndObject* rtlEndLoad(char* init_string);

// Counts the restart, then carries it out, which takes a second or more: 0, or -1 when the chip does not start again.
int fpDriverRestartRealtek(EndObject* device);

// Finds the chip of this unit (0 to 3) on the PCI bus, switches it on and tests it. 1, or 0 when it is not there or broken.
int sysRtlPciInit(int unit);

// Sends frames through the looped-back chip, with rings and buffers in `memory` on the card's heap. 0, or -1 when anything
// differs. The chip must not be in use.
int rtlPerformSelftest(void* memory, int size, uint32_t registers, int vector);

// The rings have two to the power of this many descriptors; from 2 to 7.
extern int rtlRsize, rtlTsize;

} // namespace vireo
