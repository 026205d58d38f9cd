#pragma once

// How an installer sets an address without a server: he enters the device's hardware address for the new IP
// address in his own ARP table and pings it. The first valid ping counts, and only while the static default
// address is in use.

#include <cstdint>

namespace vireo {

void tcpAppArpPingStartC();
int tcpAppArpPingStopC(); // goes on listening while no address is configured

// From the stack: an echo request to this station's hardware address, whatever its destination. Opens a
// session, so it must not be called on the receive path itself.
void tcpAppArpPingC(uint32_t source, uint32_t destination, const uint8_t source_mac[6],
                    const uint8_t destination_mac[6]);

} // namespace vireo
