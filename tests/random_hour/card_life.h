#pragma once

#include "tests/random_hour/ledger.h"

#include <string>

// One life of the whole card in the calling process, from switching on until the power is cut or it is switched off in order. It
// keeps its state in the folder's "state" and prints into "printed". Ends the process: 0, 1 when the ledger says what failed, or
// killed by the power cut.
[[noreturn]] void liveOnce(const std::string& folder, uint32_t seed, Ledger& ledger);
