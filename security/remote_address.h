#pragma once

// Addresses of hosts that the card may be sent to by others: the TLS proxy, the route check, the announcement agent.

#include "net/sockets/socket_address.h"

#include <string>
#include <vector>

namespace vireo {

int loam_inet_preferred_family(); // IPv6 while services may use it, else IPv4

// An address in digits, with "/prefix" or without. 1, or 0 when it is none. Each result may be null; `length` says how large
// the address may be, and becomes its length.
int loam_inet_verify_addr(const std::string& text, sockaddr_storage* address = nullptr, int* length = nullptr,
                          int* prefix_length = nullptr);

// 1 for a host elsewhere: no group, not everybody, and neither the card itself nor its loopback.
int validIp(const sockaddr_storage& address);

void setPort(sockaddr_storage* address, uint16_t port);

// Those of a host's addresses that pass `validIp`; nothing when the name is unknown. May take its time.
struct HostAddresses {
    bool is_known = false;
    std::vector<sockaddr_storage> usable;
};
HostAddresses lookUpHost(const std::string& name);

} // namespace vireo
