#pragma once

// Switching whole protocol stacks on and off. The user sets bits in one persistent key; a task turns each changed bit into
// the stack's state key, waits until all modules that were told have acknowledged it, or long enough, and finishes the
// switch. A change that comes meanwhile is applied after.

#include "settings/protocols.h"

namespace vireo {

void createVrPersistObjects(); // start-up only, in this order
void createVrNetCfgObjects();
void configStart();

} // namespace vireo
