#pragma once

namespace vireo {

// The agent of the reduced product: versions 1 and 2c over IPv4, without traps.
int snmpLiteInit(); // settings and objects; start-up only
int snmpLiteActv(); // the tasks

} // namespace vireo
