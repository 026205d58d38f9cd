#pragma once

// NCP: questions to a file server, and its answers. One question is under way at a time; it is repeated until the server answers.
//
//     int server = socket(family_ipx, socket_sequenced, ncp_protocol_number);
//     connect(server, &address); // the server makes a connection, or refuses: `error_connection_refused`
//     send(server, request...);  // function code and parameters; several may wait in line
//     recv(server, reply...);    // an NcpReply and what follows it
//
// The server asks now and then whether the station is still there; that is answered here. A server that is silent for half a minute
// is given up: the socket ends with `error_no_server`.

#include "net/sockets/domain.h"

namespace vireo {

struct IpxHeader;

inline constexpr int ncp_protocol_number = 17;

inline constexpr int error_no_such_option = 42, error_no_server = 81;

// Options of level 17: how long a question is repeated (0: once, 1: a second and a half, 2: half a minute).
inline constexpr int ncp_option_level = 17, ncp_option_patience = 1;
// The key (8 bytes) that both ends sign their packets with from now on. What is not signed with it counts as lost.
inline constexpr int ncp_option_signing_key = 2;
inline constexpr int ncp_signature_size = 8;
inline constexpr int ncp_option_checksum = 3; // 1: packets have one, and bad ones count as lost

struct NcpReply { // as on the wire
    uint16_t type;
    uint8_t sequence;
    uint8_t connection_low, task, connection_high;
    uint8_t completion; // 0: done
    uint8_t status;     // of the connection
};
static_assert(sizeof(NcpReply) == 8);
inline constexpr uint8_t ncp_message_waits = 0x40; // in the status

extern const Protocol ncp_protocol;
void ncpInit();
void ncpInput(const IpxHeader& header, Packet* data); // takes the packet

} // namespace vireo
