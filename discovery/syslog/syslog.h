#pragma once

// The syslog client: sends the events of the device and its printer as one-line messages over UDP to one server. It watches
// the printer and a few settings itself; everybody else reports through datastore/log/syslog.h.

#include "settings/syslog.h"

namespace vireo {

int syslogInit(); // start-up only: the keys, and the call for everybody
int syslogActv(); // the task "tSyslog" and the device "/dev/syslog", which sends what is written to it

} // namespace vireo
