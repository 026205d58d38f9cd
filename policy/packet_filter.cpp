#include "policy/packet_filter.h"

#include <algorithm>
#include <cassert>

namespace vireo {

static bool fits(const FilterRule& rule, const PacketFacts& packet) {
    if (rule.addresses) {
        const AddressPair& addresses = *rule.addresses;
        if (addresses.is_ipv6 != packet.is_ipv6 || !addresses.local.has(packet.local) ||
            !addresses.remote.has(packet.remote))
            return false;
    }
    return rule.services.empty() ||
           std::any_of(rule.services.begin(), rule.services.end(), [&packet](const ServicePorts& service) {
               return (service.protocol == packet.protocol || service.protocol == 0) &&
                      service.local.has(packet.local_port) && service.remote.has(packet.remote_port);
           });
}

void PacketFilter::setRule(int slot, FilterRule rule) {
    assert(slot >= 0 && slot < slots);
    rules_[size_t(slot)] = std::move(rule);
}

bool PacketFilter::passes(const PacketFacts& packet) {
    for (size_t slot = 0; slot < slots; ++slot) {
        if (!rules_[slot] || !fits(*rules_[slot], packet)) continue;
        const bool allows = rules_[slot]->allows;
        ++(allows ? counts_[slot].passes : counts_[slot].drops);
        return allows;
    }
    return packet.is_ipv6;
}

} // namespace vireo
