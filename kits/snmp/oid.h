#pragma once

// Object identifiers as arrays of arcs.

#include "kits/snmp/protocol.h"

namespace snmp {

int compare(Oid left, Oid right); // below, equal to or above 0, in the order of a walk
bool equal(Oid left, Oid right);
bool startsWith(Oid name, Oid prefix);

// Reads "1.3.6.1" into `arcs`, which holds `longest_oid`; an empty text is no arcs. -1 when the text is no identifier.
int parseOid(const char* text, uint32_t* arcs);

} // namespace snmp
