#pragma once

// What the printer answers through the card: the Printer MIB, the Host Resources MIB, the printer's own objects, and those of a
// scanner; and raw datagrams of its management language.

#include "kits/snmp/tree.h"

namespace vireo {

extern const snmp::Mib printer_public_mibs, printer_private_mibs;

// At most three requests wait for the printer at once: the fourth worker is there for everything else. An agent's routine that
// asks the printer holds one of these meanwhile, and gives up (snmp::busy) when it gets none.
class PrinterTurn {
public:
    PrinterTurn();
    ~PrinterTurn();
    PrinterTurn(const PrinterTurn&) = delete;
    explicit operator bool() const { return mine_; }

private:
    bool mine_;
};

} // namespace vireo
