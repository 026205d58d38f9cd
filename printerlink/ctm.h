#pragma once

// Tells the printer over which protocols jobs can come, and whether each takes any now: the task "tCTMD" fills
// the printer's table of channels at start and follows the data store from then on.

namespace vireo {

void CTM(); // start-up only: the task

} // namespace vireo
