#pragma once

// DHCP, BOOTP and RARP as methods of the IPv4 manager (net/ipconfig/ip_stack.h). Start-up binds them; a product
// without them leaves that out.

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
