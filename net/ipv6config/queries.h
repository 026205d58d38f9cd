#pragma once

// What IPv6 the device has, for those who show it. Without IPv6, and in an image without it, the lists are empty.

#include "net/stack/interface.h"
#include "settings/ipv6.h"

#include <vector>

namespace vireo {

struct qvIPv6Info_t {
    qvIPv6AddrInfo_t entry;
    int32_t preferred, valid; // seconds left, or `for_ever`
};

// The addresses in use, and the manual one also while it is not.
std::vector<qvIPv6Info_t> ipv6GetIPv6Info();

std::vector<Ipv6Router> ipv6GetIPv6RouterInfo();
std::vector<Ipv6Prefix> ipv6GetIPv6PrefixInfo(); // that routers announce; link-local ones are left out

} // namespace vireo
