#pragma once

// Pings a host, or loads the card's own services for hours, when somebody asks for it (settings/diagnostics.h).

namespace vireo {

int diagAppStartUp(); // start-up only: creates the settings and starts the task

bool isDiagLoopBackRunning(); // the network is away for a test

} // namespace vireo
