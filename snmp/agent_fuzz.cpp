// Datagrams from anybody, given to the whole agent: every MIB behind every check. The corpus is that of the engine.

#include "board/kernel/kernel.h"
#include "datastore/nm.h"
#include "platform/alarm.h"
#include "snmp/test_agent.h"
#include "tests/support/end_of_tests.h"

#include <algorithm>
#include <cstdlib>

namespace vireo {

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    tmInit();
    nmInit();
    dmInit(1, dm_mode_no_writer);
    TransactionManagerInit();
    if (prepareAgent() != 0) std::abort();
    key_get_community.set("public"); // as the corpus has them
    key_set_community.set("private");
    endAsTestsDo();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size > 2048) return 0;
    const sockaddr_in manager = ipv4Address(ipv4(10, 1, 2, 9), 50000);
    uint8_t source[snmp::longest_address] = {}, local[snmp::longest_address] = {};
    std::memcpy(source, &manager, sizeof manager);
    uint32_t transport = snmp::udp_ipv4;
    agentEngine().snmpdPktProcess(static_cast<int>(size), data, source, local, &transport);
    return 0;
}

} // namespace vireo
