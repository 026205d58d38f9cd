#pragma once

// The way into force for an address that comes alone, as that of a fall-back, and for none: a configuration session. What servers
// give comes with more (net/ipconfig/server_reply.h).

#include <cstdint>

namespace vireo {

// What a method found. Opens a session of that source, stages what is not 0 and commits. While another session is writing, the
// address waits for its end. 0 when it was taken (or will be), else negative.
int tcpConfigureStack(uint32_t address, uint32_t mask, uint32_t gateway, uint32_t configurator);

// The same with all three values, also when they are 0, and one attempt.
int tcpConfigureStackIP(uint32_t address, uint32_t mask, uint32_t gateway, uint32_t configurator);

// Takes the address away that DHCP has lent.
void tcpAutoConfigResetIP();

// For the manager: an address that waits comes into force when a session has ended, and counts no more when the search has.
void configureWaitingAddress();
void dropWaitingAddress();

// For the console: 1 gives the address back to the automatic methods, 2 sets address and mask. 0, or the
// refusal's code.
int setIPAddress(int type, const char* address, const char* mask);

} // namespace vireo
