#pragma once

// Sockets over Logical Link Control, which reach other stations on the same cable without any addresses but those of the
// hardware: family 11. Stream sockets are connections (type 2), datagram sockets stand for a service access point (type 1).
//
//     const int listener = socket(family_llc, socket_stream, 0);
//     const sockaddr_llc here = llcAddress(station, 0xB4);
//     bind(listener, &here);
//
// Nothing goes in or out until somebody enables the port with `llc_set_enabled`.

#include "net/drivers/end.h"
#include "net/llc/connection.h"
#include "net/sockets/socket_address.h"

#include <cstring>

namespace vireo {

struct sockaddr_llc {
    uint8_t sllc_len = 16;
    uint8_t sllc_family = family_llc;
    uint8_t sllc_station[mac_length] = {}; // `bind` takes zeros for the only port
    uint8_t sllc_sap = 0;                  // a multiple of 4
    uint8_t sllc_zero[7] = {};
};
static_assert(sizeof(sockaddr_llc) == 16);

inline sockaddr_llc llcAddress(const uint8_t* station, uint8_t sap) {
    sockaddr_llc address{.sllc_sap = sap};
    if (station) std::memcpy(address.sllc_station, station, mac_length);
    return address;
}

struct LlcStatistics {
    uint32_t xid_commands_sent, xid_commands_received, xid_responses_sent, xid_responses_received;
    uint32_t test_commands_sent, test_commands_received, test_responses_sent, test_responses_received;
    uint32_t ui_commands_sent, ui_commands_received, ui_responses_sent, ui_responses_received;
    uint32_t data_commands_sent, data_commands_received, data_responses_sent, data_responses_received;
    uint32_t send_failures, bad_frames, connections, lost_connections, disconnects, refused_connections;
};
static_assert(sizeof(LlcStatistics) == 88);

// What `ioctl` takes on any socket of the family: the interface's name, as in "qvmac1", and one of these.
struct LlcRequest {
    char name[16];
    union {
        sockaddr_llc address;
        int32_t number;
        LlcParameters parameters;
        LlcStatistics statistics;
    };
    LlcRequest() : name(), statistics() {}
};
static_assert(sizeof(LlcRequest) == 104);

inline constexpr int llc_get_address = int(0xC0206921), llc_get_broadcast = int(0xC0206923);
inline constexpr int llc_get_parameters = int(0xC06869F0), llc_set_parameters = int(0x806869F1);
inline constexpr int llc_get_enabled = int(0xC06869F2), llc_set_enabled = int(0x806869F3);
inline constexpr int llc_get_statistics = int(0xC06869F4), llc_clear_statistics = int(0x806869F5);
// These two take a number alone. Off lets the driver take another station address, on goes on with it.
inline constexpr int llc_switch = int(0xC00473F6), llc_set_strict = int(0xC00473F7);

int llc_Startup(); // start-up only, when the port is there: 0, or -1

// For settings that show them; 0 before the start.
uint32_t llcMostTries();
uint32_t llcBadFrames();

} // namespace vireo
