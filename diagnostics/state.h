#pragma once

#include "settings/diagnostics.h"

namespace vireo {

void diagAppSetState(DiagnosticsState state); // and tells people who look at the panel

} // namespace vireo
