#include "fwlite/random_seed.h"

#include "datastore/crypto.h"
#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "platform/manufacturing.h"
#include "platform/task.h"
#include "settings/network_port.h"

#include <cstdlib>

namespace vireo {

static constexpr LogCode report_no_counters = 0x4D010001;

// False when a counter could not be read.
static bool InitSSRNG() {
    uint8_t seed[1024], address[6];
    if (sysGetRandomSeed(seed) == 0) addToRandomPool(seed, sizeof seed);
    if (dmGetStruct(key_port_factory_address, address, sizeof address) >= 0)
        addToRandomPool(address, sizeof address);
    const uint32_t times[] = {uint32_t(sysClkRateGet()), uint32_t(tick64Get()), uint32_t(std::rand())};
    addToRandomPool(times, sizeof times);
    for (const Key key : {key_port_in_packets, key_port_in_unicasts, key_port_out_non_unicasts}) {
        uint32_t count;
        if (dmGetUint32(key, &count) < 0) return false;
        addToRandomPool(&count, sizeof count);
    }
    return true;
}

int initRandomSeed() {
    if (!InitSSRNG()) logError(report_no_counters, "random numbers start without the network's counters");
    return 0;
}

} // namespace vireo
