#pragma once

// A packet of the printer while it is with the card: its header, and the data that came with it.

#include "board/printer/packet.h"
#include "printerlink/fifo.h"

#include <cstdint>

namespace vireo {

using backplane::iioPktHdrType;

struct BpPacket {
    BpPacket* next = nullptr;
    iioPktHdrType header;
    bool phantom = false;                         // made by the card itself: never goes to the printer
    uint8_t data[backplane::largest_gp_data + 1]; // of classes 2 and 3; always terminated
    uint32_t consumed = 0;                        // of a write request's data: bytes that were read already
};
using PacketQueue = Fifo<BpPacket>;

} // namespace vireo
