#pragma once

// What the printer answers through the card: the Printer MIB, the Host Resources MIB, the printer's own objects, and those of a
// scanner; and raw datagrams of its management language.

#include "kits/snmp/tree.h"

namespace vireo {

extern const snmp::Mib printer_public_mibs, printer_private_mibs;

} // namespace vireo
