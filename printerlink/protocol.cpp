#include "printerlink/protocol.h"

namespace vireo {

namespace {

struct Levels {
    uint16_t first, last;
    bool waits_for_end, phantom_end;
};
constexpr Levels special_levels[] = {
    {0x000, 0x000, true, true},   {0x108, 0x108, true, true},   {0x111, 0x113, true, true},
    {0x101, 0x102, false, false}, {0x105, 0x105, false, false}, {0x10A, 0x10C, false, false},
    {0x201, 0x201, false, false},
};

} // namespace

PrinterProtocol PrinterProtocol::of(uint16_t level) {
    for (const Levels& row : special_levels)
        if (level >= row.first && level <= row.last) return {level, row.waits_for_end, row.phantom_end};
    return {level, true, false};
}

} // namespace vireo
