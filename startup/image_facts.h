#pragma once

// What the data store tells about the running image: how it was built, and how much of the card's heap it uses.

#include "settings/card.h"

namespace vireo {

// Start-up only: 0, or -1.
int init_build_info();
int createVrMemObjects();

void print_build_info();

} // namespace vireo
