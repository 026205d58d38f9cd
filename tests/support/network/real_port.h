#pragma once

// The network with a real driver under it, for benchmarks, fuzzers and tests of the whole card.

#include "net/drivers/end.h"
#include "net/stack/interface.h"

#include <string>

namespace vireo {

// Platform, storage, data store and stack, without a port. The first call counts.
void startNetwork();

// Loads a driver for the controller that was plugged into the bus, gives the port an address, and waits until it is up. Returns
// the interface's name, as in "qvmac0"; "" when there is no such controller. Takes no time of the host's.
std::string startPort(int unit, EndObject* (*load)(char*, void*), const Ipv4Settings& settings);

} // namespace vireo
