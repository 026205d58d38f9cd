#pragma once

// How the printer on the other side wants things done: it depends on the protocol level that it names when it
// identifies itself.

#include <cstdint>

namespace vireo {

struct PrinterProtocol {
    uint16_t level = 0;
    bool waits_for_end = false; // a channel rests until the printer has confirmed the end of its last job
    bool phantom_end = false;   // jobs without data are confirmed by the card itself

    static PrinterProtocol of(uint16_t level);
};

} // namespace vireo
