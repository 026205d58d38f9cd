#pragma once

// The maker's own MIB: what the card is, how it is set up, and what can be changed. One row for each object.

#include "snmp/mib_object.h"

namespace vireo {

extern const ObjectMib private_mib, appletalk_port_mib;

} // namespace vireo
