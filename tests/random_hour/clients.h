#pragma once

// Clients of the raw port as a day in an office brings them.

#include "tests/random_hour/ledger.h"

namespace vireo {

// Each of them prints again and again until it is told to stop.
struct Crowd {
    Ledger& ledger;
    bool stops = false;
    int present = 0;
};
void startClients(Crowd& crowd, int count, uint32_t seed);

} // namespace vireo
