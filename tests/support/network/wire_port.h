#pragma once

// The stack on a wire without a controller between: a port that takes whole frames from a jack and gives them
// to it. What plugs into the jack is up to the test: peers in the process, or the host's own stack.

#include "board/ethernet/test_wire.h"
#include "net/drivers/end.h"
#include "platform/bytes.h"

#include <string>

namespace vireo {

inline constexpr const char* test_interface = "test0";
inline constexpr uint32_t test_address = ipv4(10, 1, 2, 3), test_mask = ipv4(255, 255, 255, 0);
inline constexpr MacAddress test_station = {0x02, 0, 0, 0, 0, 0x03};

// For programs that have only the kernel yet, as benchmarks and fuzzers: starts the platform, once.
void startPlatform();

class WirePort final : public EndObject, public kernel::PciDevice {
public:
    ethernet::Jack jack{*this};

    // Starts the network with this port as its only one. Both families are on, and IPv4 has `test_address`.
    static WirePort& start();

    uint32_t readRegister(uint32_t, int) override { return 0; }
    void writeRegister(uint32_t, int, uint32_t) override {}

private:
    WirePort();
    static int transmit(EndObject* port, Packet* frame);
    static void receiveFrames(void* port);
    bool was_busy_ = false;
};

} // namespace vireo
