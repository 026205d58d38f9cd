#pragma once

// Things to wait for in `select` that are no descriptors by themselves. All three are selected for reading.
//
//     "/dev/fdsignal"    a signal from another task
//     "/dev/fdtimer"     a time
//     "/dev/fdnslookup"  a host's address: write its name, read the address when it is there

#include "platform/device.h"

namespace vireo {

// Each signal makes one `select` ready, now or later. -1 with `errno` error_bad_descriptor when it is no open "/dev/fdsignal".
int sendFdSignal(int descriptor);

// Requests of "/dev/fdtimer". One that runs is started anew.
inline constexpr int fd_timer_start = 200; // argument: ticks
inline constexpr int fd_timer_cancel = 201;

// What "/dev/fdnslookup" reads, 4 bytes, when no host has the name. Its `read` gives 0 bytes while there is no result, and its
// `write` fails with error_invalid until the last one has been read.
inline constexpr uint32_t fd_lookup_failed = 0xFFFFFFFF;

inline constexpr int error_only_readable = 0x031900D2; // when one of them is selected for writing

void utilInit(); // start-up only; later calls do nothing

} // namespace vireo
