#pragma once

// Printing over AppleTalk: hosts find each printer of the card by its name in its zone, read its status, and print on it over a
// connection of Apple's printer access protocol.

namespace vireo {

int atalkPsvrKeys();    // start-up only: creates the settings
int atalkPsvrStartup(); // starts the task "tAtalkPsvrTask"

} // namespace vireo
