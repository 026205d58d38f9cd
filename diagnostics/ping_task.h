#pragma once

// The ping as people start it: its settings, its results, and the page with them.

namespace vireo {

void diagAppStartPing(); // ends the one that runs
void diagAppStopPing();

} // namespace vireo
