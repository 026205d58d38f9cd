#pragma once

// Finds in a packet what rules look at: behind options and extension headers, and never behind its end.

#include "policy/packet_filter.h"

namespace vireo {

enum class Passage {
    arrives, // from the network; an IPv6 fragment is judged later, with the rest of its packet
    whole,   // the same after its fragments were put together
    leaves
};

enum class PacketKind {
    complete,
    fragment, // its ports, if there are any, may stand in another packet
    damaged   // it ends before its ports, or makes no sense
};

// `packet` begins with the IP header. The facts hold for complete packets, the addresses also for others that have a whole IP
// header.
PacketKind readIpv4Packet(const uint8_t* packet, int length, Passage passage, PacketFacts* facts);
PacketKind readIpv6Packet(const uint8_t* packet, int length, Passage passage, PacketFacts* facts);

} // namespace vireo
