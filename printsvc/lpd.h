#pragma once

// Printing by the line printer daemon protocol (RFC 1179) on port 515: jobs go to named queues, which say how they are treated
// (printsvc/lpd_queues.h). One job prints at a time, up to eight wait.

namespace vireo {

int lpd_init_vireo();     // start-up only: the keys
int lpd_activate_vireo(); // the task "loamlpd"

} // namespace vireo
