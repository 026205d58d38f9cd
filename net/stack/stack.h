#pragma once

// The TCP/IP stack as a whole: its start, and the moments when it works by itself.

#include <cstdint>

namespace vireo {

void stackStart(); // once, with the network lock made

struct TcpSegments { // with data, since the start
    uint32_t in_order, out_of_order, window_probes, useless;
};
TcpSegments tcpSegments();

// How long a connection that has ended is remembered: twice that. Also before the start.
void setTcpSegmentLifetime(uint32_t seconds);

// Does what is due by the clock. Returns the ticks until there is more. For the network task.
int stackRun();

// Calls a routine again and again, with the network lock held. For ever.
void stackEvery(int milliseconds, void (*routine)());

bool stackListens(uint16_t port, bool is_udp); // does somebody on the card take connections or datagrams there?

} // namespace vireo
