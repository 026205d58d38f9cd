#pragma once

// Ending in order: first the applications, then the services. Each is told through a key and says that it has stopped
// through another (settings/system.h); who does not answer holds nobody up for long.

#include <cstdint>

namespace vireo {

// Start-up only. `wakes_printer`: it is woken before the end, so that it takes what is still on its way to it.
void shutdownInit(bool wakes_printer);
void shutdownPossible(); // every service was started, and settings are saved from here on

void shutdownApps();             // wakes the printer first
void shutdownServices(int mode); // saves the settings and restarts the card: does not return
void shutdownAll(int mode);
void switchOff(); // the same for who turns the card off; returns at once while it still starts

// Routines that run about twice a second, one after another, until the services stop. They must not wait for long.
using PollRoutine = void (*)(intptr_t, intptr_t, intptr_t, intptr_t);
int bgPollInit(); // start-up only
void bgPollNmOpen();
int bgPollCreatePoll(PollRoutine routine, intptr_t a1 = 0, intptr_t a2 = 0, intptr_t a3 = 0, intptr_t a4 = 0);
int bgPollDeletePoll(PollRoutine routine, intptr_t a1 = 0, intptr_t a2 = 0, intptr_t a3 = 0, intptr_t a4 = 0);
bool isShuttingDown();

} // namespace vireo
