#pragma once

// Raw port printing: what a client sends to a TCP port goes unchanged to the printer as one job, and what the printer sends
// back goes to the client. Port 9100 (9101 and 9102 for a second and third printer port), and up to two of the user's choice.

namespace vireo {

int vireo_p9100init(); // start-up only: the keys
int vireo_p9100actv(); // the task "loamp9100"

} // namespace vireo
