#pragma once

// The MIBs of version 3 (1.3.6.1.6.3.10 to .13, .15 and .16), to be given to `Tree::build` with the agent's own. They
// need an engine that has a `Version3`.

#include "kits/snmp/tree.h"

namespace snmp {

extern const Mib snmp_framework_mib, snmp_mpd_mib, snmp_target_mib, snmp_notification_mib, snmp_usm_mib,
    snmp_vacm_mib;

} // namespace snmp
