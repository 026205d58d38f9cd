#pragma once

// The Printer Port Monitor MIB (PWG 5107.2): how host systems find the printer behind the card, and the ways to print on it.

#include "snmp/mib_object.h"

namespace vireo {

extern const ObjectMib port_monitor_mib;

} // namespace vireo
