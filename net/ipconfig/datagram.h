#pragma once

// Whole IP datagrams with UDP inside, for talking before the stack has an address, and what comes back.

#include <cstdint>
#include <span>
#include <vector>

namespace vireo {

inline constexpr uint16_t dhcp_server_port = 67, dhcp_client_port = 68;

std::vector<uint8_t> udpDatagram(uint32_t source, uint32_t destination, uint16_t source_port,
                                 uint16_t destination_port, std::span<const uint8_t> data);

// The data of a datagram to this UDP port; empty for everything else: fragments, other ports, lengths that lie.
std::span<const uint8_t> udpData(std::span<const uint8_t> packet, uint16_t port);

// The capture filter of those who wait for a server's answer: the whole frame when it is for the DHCP client's port. Everything
// else would wake them for nothing, and fill the capture device while jobs are printed.
int isForDhcpClient(const uint8_t* frame, int length);

} // namespace vireo
