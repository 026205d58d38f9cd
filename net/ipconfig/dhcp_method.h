#pragma once

// DHCP, BOOTP and RARP as methods of the IPv4 manager (net/ipconfig/ip_stack.h). Start-up binds them; a product
// without them leaves that out.
//
// The way of a lease, a new one or one that is renewed:
//
//     dhcp_method.cpp     the task "dhcpc" reads the server's frames from the port (net/capture/capture.h)
//     dhcp_client.h       what each message means, and when to ask again
//     server_reply.h      stages all that the server has said, in one session
//     session_rules.h     whether IPv4 has to restart for it, which it has not when the address stays
//
// Who uses something of it follows the setting. That a server has confirmed its lease is told by key_dhcp_state, each time.

namespace vireo {

void bindDhcpMethod();
void bindBootpMethod();
void bindRarpMethod();

// Starts the task that asks for names and servers while the address is set by hand. 0 or -1.
int vireo_dhcpv4Init();

int tcpDhcpStart(); // 0, or -1 when DHCP is switched off or runs already
int tcpDhcpStop();

// Before a restart that the device comes back from soon: the server is not told that its lease ends.
void tcpDhcpDisableLeaseRelease();

} // namespace vireo
