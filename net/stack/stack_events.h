#pragma once

// What the stack has to say, on its way to the routines of net/stack/hooks.h. These may be called with the network
// lock held: a task tells it later. When too much waits, pings are forgotten first.

#include "net/stack/hooks.h"

namespace vireo {

const FirewallHooks& firewallHooks();
void (*rarpHook())(Packet*);

void reportArpPing(uint32_t source, uint32_t destination, const uint8_t* station);
void reportDuplicateAddress(uint32_t address, const uint8_t* station);
void reportIpv6Address(const char* interface_name, const char* address, Ipv6Update update, int prefix_length,
                       int result);
void reportIpv6Duplicates(const char* interface_name, const char* address, int prefix_length,
                          Ipv6Duplicates state);
void reportRouterFlags(bool managed, bool other);
void reportNoRouter(const char* interface_name);

int eventTaskStart(); // start-up only: 0 or -1

} // namespace vireo
