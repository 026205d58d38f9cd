#pragma once

// The host access list: up to ten hosts or networks that may print and configure. With an empty list everybody
// may.

#include "datastore/tm.h"
#include "net/sockets/socket_address.h"
#include "settings/access.h"

namespace vireo {

int vireoAclInit(); // start-up only: creates the keys

bool tcpValidateHost(uint32_t address);       // loopback always may
bool validateIpHost(const sockaddr* peer);    // native IPv6 clients are not judged
bool qvUtilTcpValidateHost(uint32_t address); // the same without the exception for loopback
uint32_t tcpClientIpAddress(int descriptor);  // a socket's peer; 0 when it is no IPv4 host

// The line interface's way to change the list: {0, 0} clears it, {0, mask} changes the last entry's mask,
// everything else is added. 0, or the refusal's code.
int qvUtilProcessAccessList(TmSession session, Key key, const AccessEntry* entry, int length, int index);

} // namespace vireo
