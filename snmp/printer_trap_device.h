#pragma once

// "/dev/trapman": tasks of the card hear of changes in the printer here. Each open descriptor says which objects it wants, and
// reads one `PrinterTrapRecord` after the other.

#include "printerlink/pml.h"

#include <vector>

namespace vireo {

inline constexpr char printer_trap_device[] = "/dev/trapman";

// Control commands: the argument is a `PrinterTrapObject`, at most four for a descriptor. The second pair also tells the printer.
inline constexpr int trap_follow = 0x6E, trap_forget = 0x6F, trap_follow_at_printer = 0x70,
                     trap_forget_at_printer = 0x71;
struct PrinterTrapObject {
    uint32_t count = 0, components[most_pml_components] = {};
};

struct PrinterTrapRecord {
    PrinterTrapObject object;
    uint32_t type = 0, length = 0; // a PmlType
    uint8_t value[longest_pml_value + 1] = {};
};

int createPrinterTrapDevice(); // start-up only: 0
void throwPrinterTrap(const PmlMessage& trap);
bool tellPrinterToFollow(const std::vector<uint32_t>& object, bool follow); // false: no answer, or a refusal

} // namespace vireo
