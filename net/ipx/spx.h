#pragma once

// SPX: connections that carry packets, each whole, once and in order. Several may be under way, as many as the other side has room
// for.

#include "net/ipx/socket.h"
#include "net/sockets/domain.h"

namespace vireo {

// Options of level 5: with headers on, what is read and written begins with an SpxHeader. Of a written one only the mark for the end
// of a message and the datastream count.
inline constexpr int spx_option_level = 5, spx_option_headers = 1;

struct SpxHeader { // as on the wire, big-endian
    uint8_t control = 0;
    uint8_t datastream = 0;
    uint16_t source = 0, destination = 0; // the connection's number on each side
    uint16_t sequence = 0;
    uint16_t acknowledge = 0; // the next one expected
    uint16_t allocation = 0;  // the last one that there is room for
};
static_assert(sizeof(SpxHeader) == 12);
inline constexpr uint8_t spx_system = 0x80, spx_wants_answer = 0x40, spx_end_of_message = 0x10;
inline constexpr uint8_t spx_ends = 0xFE, spx_end_confirmed = 0xFF;
inline constexpr int spx_largest_data = 576 - 42;

// For who is about to hang up: no packet that comes from now on is confirmed. Those before can still be read.
void spxTakeNoMore(int descriptor);

extern const Protocol spx_protocol;
bool spxIsBound(uint16_t port);
void spxInit();
const SpxStatistics& spxStatistics();

} // namespace vireo
