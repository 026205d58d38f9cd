#include "net/ipv6config/queries.h"

#include "datastore/dm.h"
#include "net/ipconfig/device_facts.h"
#include "net/ipv6config/leases.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace vireo {

namespace {

std::string port() {
    char name[interface_name_size] = "";
    return tcpGetFpDev(name) == 0 ? name : "";
}

bool same(const uint8_t* one, const uint8_t* other) {
    return std::memcmp(one, other, 16) == 0;
}

std::vector<qvIPv6AddrInfo_t> table() {
    std::vector<qvIPv6AddrInfo_t> entries;
    qvIPv6AddrInfo_t entry;
    for (int i = 0; i < most_ipv6_addresses; ++i)
        if (dmGetStruct(key_ipv6_addresses, &entry, i) == sizeof entry && entry.type != ipv6_free)
            entries.push_back(entry);
    return entries;
}

// The stack keeps leased addresses without an end: the DHCPv6 client takes them off.
void setLeaseTimes(qvIPv6Info_t& info) {
    for (int i = 0; i < most_ipv6_leases; ++i) {
        Ipv6Lease lease;
        if (dmGetStruct(key_dhcpv6_leases, &lease, i) != sizeof lease ||
            !same(lease.address, info.entry.address))
            continue;
        info.preferred = secondsLeft(lease.preferred, lease.since);
        info.valid = secondsLeft(lease.valid, lease.since);
    }
}

} // namespace

std::vector<qvIPv6Info_t> ipv6GetIPv6Info() {
    const std::vector<qvIPv6AddrInfo_t> entries = table();
    std::vector<qvIPv6Info_t> infos;
    for (const Ipv6Address& address : ipv6Addresses(port().c_str())) {
        if (address.flags & (ipv6_tentative | ipv6_duplicated)) continue;
        const auto entry = std::find_if(entries.begin(), entries.end(),
                                        [&](const auto& e) { return same(e.address, address.address); });
        if (entry == entries.end()) continue; // the manager has not heard of it yet
        infos.push_back({*entry, address.preferred, address.valid});
        if (entry->type == ipv6_by_dhcp) setLeaseTimes(infos.back());
    }
    for (const qvIPv6AddrInfo_t& entry : entries) {
        const bool listed = std::any_of(infos.begin(), infos.end(), [&](const auto& info) {
            return same(info.entry.address, entry.address);
        });
        if (entry.type == ipv6_manual && !listed) infos.push_back({entry, for_ever, for_ever});
    }
    return infos;
}

std::vector<Ipv6Router> ipv6GetIPv6RouterInfo() {
    return ipv6Routers(port().c_str());
}

std::vector<Ipv6Prefix> ipv6GetIPv6PrefixInfo() {
    std::vector<Ipv6Prefix> prefixes = ipv6Prefixes(port().c_str());
    std::erase_if(prefixes, [](const Ipv6Prefix& prefix) {
        return prefix.prefix[0] == 0xFE && (prefix.prefix[1] & 0xC0) == 0x80;
    });
    return prefixes;
}

} // namespace vireo
