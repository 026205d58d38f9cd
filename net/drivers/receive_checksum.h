#pragma once

// Checksums of received packets. Both controllers sum while they receive; their drivers leave the outcome with
// the packet, and these functions look there before they sum in software.

#include "buffers/packet.h"

namespace vireo {

// The RTL8139C+ driver puts these into the first 16-bit word of a frame's cluster.
inline constexpr uint16_t tcp_sum_failed = 1, udp_sum_failed = 2, ip_sum_failed = 4;

// The UMAC driver puts this at the first 4-byte boundary behind the frame's data, in the same cluster. Without
// the marker it says nothing.
struct ChecksumTrailer {
    static constexpr uint32_t valid = 0x564C4944;
    uint16_t sum; // of all 16-bit numbers in network order, from the IPv4 source address to the end of the data
    uint16_t sum_start;
    uint32_t marker;
};

// All of these return 0 for a correct sum. The packet starts with a 20-byte IP header; for TCP and UDP that
// header is the pseudo-header, so `length` is 20 more than the segment's.
uint16_t in_rcvip_cksum(Packet* packet, int length);
uint16_t in_rcvtcp_cksum(Packet* packet, int length);
uint16_t in_rcvudp_cksum(Packet* packet, int length);
uint16_t in_rcv_cksum_umac(Packet* packet, int length);

// True when the trailer decides; `result` is 0 then. It is used up either way.
bool flybyInCksum_umac(Packet* packet, int length, uint16_t* result);

// The Internet checksum over the first `length` bytes, in network order as it lies in memory.
uint16_t kedvir_soft_in_cksum(const Packet* packet, int length);

} // namespace vireo
