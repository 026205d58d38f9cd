#pragma once

namespace vireo {

// The agent with everything: IPv6, version 3, traps.
int snmpInit(); // settings and objects; start-up only
int snmpActv(); // the tasks

} // namespace vireo
