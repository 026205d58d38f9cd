#include "net/ipv6config/leases.h"

#include "net/ipv6config/dhcpv6_message.h"
#include "net/stack/interface.h"
#include "platform/task.h"

#include <algorithm>

namespace vireo {

uint32_t upTimeSeconds() {
    return uint32_t(millisecondsNow() / 1000);
}

int32_t secondsLeft(uint32_t lifetime, uint32_t since) {
    if (lifetime == Dhcpv6Address::endless) return for_ever;
    const int64_t left = int64_t(lifetime) - (upTimeSeconds() - since);
    return int32_t(std::clamp<int64_t>(left, 0, INT32_MAX));
}

} // namespace vireo
