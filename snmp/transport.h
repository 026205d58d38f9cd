#pragma once

// Over what the agent is asked, and sends. A protocol family joins with two rows: one for requests, one for notifications.

#include "kits/snmp/protocol.h"
#include "settings/key.h"

#include <span>

namespace vireo {

inline constexpr int snmp_port = 161, notification_port = 30000;

struct SnmpTransport {
    uint32_t code;                     // a snmp::Transport
    const char *no_socket, *not_bound; // what the log says when it cannot be opened
    int family, port;                  // a socket of IPX or AppleTalk, the SAP of LLC
    Key stack;                         // 1 while this protocol is switched on
    Key acknowledgement;               // of its changes, one for each
    bool asks = true;                  // false: notifications leave here, and only their answers are taken
};

int openTransport(const SnmpTransport& transport); // a descriptor; -1, with a log entry

extern const SnmpTransport ipv4_transports[1], ipv4_notifications[1], ipv6_transports[2], ipx_transport,
    appletalk_transport, llc_transport;

} // namespace vireo
