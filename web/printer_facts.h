#pragma once

// What the pages say of the printer. Asking it may take seconds, so a task does that whenever its state changes, and now and then;
// pages show what is known.

#include <cstdint>
#include <string>
#include <vector>

namespace vireo {

struct PrinterFacts {
    std::string serial_number, supply_name;
    uint32_t errors = 0;   // bits of PrinterErrors
    int supply_level = -2; // per cent; -1: some, -2: not known
    int64_t pages = -1;    // printed; -1: not known
};

enum PrinterErrors : uint32_t { // of the Host Resources MIB's first byte
    error_low_paper = 0x80,
    error_no_paper = 0x40,
    error_low_toner = 0x20,
    error_no_toner = 0x10,
    error_door_open = 0x08,
    error_jammed = 0x04,
    error_offline = 0x02,
    error_service = 0x01
};

int startPrinterFacts(); // start-up only: the task
const PrinterFacts& printerFacts();
bool isPrinterThere();

// The task also brings to the printer what it shall know. `work` may wait for the printer's answer.
void whenPrinterHasTime(void (*work)());

} // namespace vireo
