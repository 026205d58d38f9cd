#pragma once

// What kind of device is behind a printer port, and the words for it in messages.

namespace vireo {

struct PrinterKind {
    const char* device; // "printer"
    const char* action; // what it is ready to do: "print"
    const char* status; // what it does while it is busy: "printing"
};
const PrinterKind& printerKind(unsigned printer_port);

} // namespace vireo
