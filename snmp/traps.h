#pragma once

// Tells management stations what happens: the device has started, the link is up, somebody has asked with a wrong community, the
// printer is out of paper. A task follows the settings and the printer's own messages, and sends each event in every form that
// the receivers take: traps of version 1, notifications of version 2c as traps or informs, and those of version 3.

#include "kits/snmp/notification.h"
#include "snmp/trap_destinations.h"

namespace vireo {

int startTraps(); // the task "trapd"; start-up only
void trapFilterReset();
void informReply(int32_t request_id); // its receiver has it

} // namespace vireo
