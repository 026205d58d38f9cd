#pragma once

// What a DHCPv6 server says of names and servers, on its way into the settings.

#include "net/ipv6config/dhcpv6_message.h"

#include <functional>

namespace vireo {

// Stores it in a task of its own, since that has to wait until no person's session is open. Gives up when the client's run
// has ended meanwhile. A reply that says the same as the last one is passed over.
void saveDhcpv6Reply(const Dhcpv6Message& reply, uint32_t run, std::function<void()> saved);

uint32_t beginDhcpv6Run(); // a number for it; the one before has ended
void endDhcpv6Run();

} // namespace vireo
