#pragma once

// The TCP/IP stack as a whole: its start, and the moments when it works by itself.

namespace vireo {

void stackStart(); // once, with the network lock made

// Does what is due by the clock. Returns the ticks until there is more. For the network task.
int stackRun();

} // namespace vireo
