#pragma once

// A card with a real controller and its driver on a test wire, as benchmarks need it: one for the whole
// process.

#include "board/ethernet/test_wire.h"

namespace vireo {

// Starts it when nobody has yet, with the platform and an empty data store. IPv4 has the addresses of
// wire_port.h.
ethernet::TestWire& startEthernetCard();

} // namespace vireo
