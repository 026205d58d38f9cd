#pragma once

namespace vireo {

// Start-up only. Adds what this card has to the random numbers' pool, which the system has seeded already: its stored seed, its
// address, its clock and what it has heard on the network. Says so in the log when some of it was missing; nothing depends on it.
int initRandomSeed();

} // namespace vireo
