#pragma once

// IEEE8021-PAE-MIB: how the card logs in to a switch that guards its ports.

#include "snmp/mib_object.h"

namespace vireo {

extern const ObjectMib pae_port_mib, supplicant_config_mib, supplicant_stats_mib;

} // namespace vireo
