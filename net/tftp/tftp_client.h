#pragma once

// Fetches and stores files with TFTP. A transfer runs in a task of its own, and its caller sees two
// descriptors:
//
//     int data, errors;
//     if (ztTftpXfer({.name = "10.0.0.1"}, 0, "printer.cfg", "get", "ascii", &data, &errors, 15) < 0) ...
//     ... read `data` to its end; text on `errors` then says that the file is not whole ...
//     close(data), close(errors);
//
// One transfer runs at a time; others wait for their turn.

#include "net/sockets/socket_address.h"
#include "platform/message_queue.h"

#include <cstdint>
#include <memory>

namespace vireo {

// `errno` of all functions here, and of the text on the error descriptor: "tftp transfer failed: error 0x%x\n"
inline constexpr int tftp_bad_argument = 0x4B0001; // also: a file name of 128 characters or more
inline constexpr int tftp_no_connection = 0x4B0002;
inline constexpr int tftp_bad_command = 0x4B0003;
inline constexpr int tftp_bad_mode = 0x4B0004;
inline constexpr int tftp_unknown_host = 0x4B0005;
inline constexpr int tftp_protocol = 0x4B0006;
inline constexpr int tftp_time_out = 0x4B0007;
inline constexpr int tftp_server_error = 0x4B0008; // plus the code that the server sent
inline constexpr int tftp_illegal_operation = tftp_server_error + 4;

struct TftpHost {
    MsgQ* queue = nullptr;      // see `ztTftpGet`
    int family = family_ipv4;   // or IPX
    const char* name = nullptr; // or a dotted address. Of IPX the network and the station: "2A:020000000051"
};

// `command` is "get" or "put". `port` 0 stands for the usual one. 0, or -1 without descriptors.
// `seconds`: how long the server may be silent.
int ztTftpXfer(const TftpHost& host, uint16_t port, const char* file, const char* command, const char* mode,
               int* data, int* errors, int seconds, int wait = 0);

// -------------------------------------------------------------------------- one transfer, in the caller's task

struct TftpConnection;
struct TftpQuit {
    void operator()(TftpConnection* connection) const;
};
using TftpConnectionPointer = std::unique_ptr<TftpConnection, TftpQuit>;

TftpConnectionPointer ztTftpInit(int family = family_ipv4); // null when there is no socket
// The mode is "ascii", "netascii", "binary", "image" or "octet"
int ztTftpModeSet(TftpConnection* connection, const char* mode);
int ztTftpPeerSet(TftpConnection* connection, const char* host, uint16_t port);

// Writes the file to the descriptor. With a queue the reader sets the pace: with `wait` each full block waits
// for a message. One that begins with "abort" ends the transfer, which is no failure.
int ztTftpGet(TftpConnection* connection, const char* file, int data, MsgQ* queue, int wait);
int ztTftpPut(TftpConnection* connection, const char* file, int data); // what the descriptor gives, to its end

// All of the above for a transfer from beginning to end.
int ztTftpCopy(const TftpHost& host, uint16_t port, const char* file, const char* command, const char* mode,
               int data, int wait);

// Two connected sockets. 0, or -1.
int ztConnectOverLoopback(int descriptors[2]);

extern int ztTftpTimeout; // seconds without a word from the server; each transfer sets it
extern int ztTftpReXmit;  // seconds until a packet is sent again

} // namespace vireo
