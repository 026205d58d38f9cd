#pragma once

#include "settings/diagnostics.h"

namespace vireo {

int createDiagAppKeys(); // start-up only: 0, or -1

// Only the ping that runs may write its results: others are heard, and change nothing.
void setPingTask(int task);

} // namespace vireo
