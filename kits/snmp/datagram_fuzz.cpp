// The whole path from a datagram to its reply, through every MIB of the toy agent. Start it with what real clients sent:
//
//     ./datagram_fuzz NEW_FOLDER kits/snmp/datagram_corpus

#include "tests/snmp_toy/secure_agent.h"

#include <cstdlib>
#include <memory>

namespace {

// Recorded messages of version 3 are in time for ever.
struct Agent : toy::SecureAgent {
    uint64_t millisecondsSinceStart() override { return 5000; }
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static std::unique_ptr<Agent> agent;
    static int blocks = 0;
    if (!agent) {
        agent = std::make_unique<Agent>();
        blocks = agent->blocks;
    }
    agent->write = [](uint32_t*, const uint8_t*, int length, const uint8_t*) {
        if (length > static_cast<int>(snmp::largest_message)) abort();
        return length;
    };
    for (uint32_t transport : {snmp::udp_ipv4, snmp::notify_ipv6}) {
        uint8_t address[snmp::longest_address] = {};
        agent->engine.snmpdPktProcess(static_cast<int>(size), data, address, address, &transport);
    }
    if (agent->blocks != blocks) abort(); // a leak
    agent->log.clear();
    if (!agent->changed.empty()) agent.reset(); // somebody may have removed the users
    return 0;
}
