#include "policy/packet_filter.h"

#include <algorithm>
#include <cassert>

namespace vireo {

size_t PacketFilter::numberOf(const ServicePorts& service) {
    const auto known = std::find(services_.begin(), services_.end(), service);
    const auto number = size_t(known - services_.begin());
    if (known == services_.end()) services_.push_back(service);
    assert(services_.size() <= most_services);
    return number;
}

void PacketFilter::setRule(int slot, const FilterRule& rule) {
    assert(slot >= 0 && slot < slots);
    Rule& own = rules_[size_t(slot)].emplace();
    own.allows = rule.allows;
    own.has_any_address = !rule.addresses;
    own.has_any_service = rule.services.empty();
    if (rule.addresses) own.addresses = *rule.addresses;
    for (const ServicePorts& service : rule.services)
        own.services.set(numberOf(service));
}

PacketFilter::Services PacketFilter::servicesOf(const PacketFacts& packet) const {
    Services fitting;
    for (size_t i = 0; i < services_.size(); ++i) {
        const ServicePorts& service = services_[i];
        const bool fits = (service.protocol == packet.protocol) | (service.protocol == 0);
        if (fits && service.local.has(packet.local_port) && service.remote.has(packet.remote_port))
            fitting.set(i);
    }
    return fitting;
}

bool PacketFilter::passes(const PacketFacts& packet) {
    const Services services = servicesOf(packet);
    for (size_t slot = 0; slot < slots; ++slot) {
        if (!rules_[slot]) continue;
        const Rule& rule = *rules_[slot];
        if (!rule.has_any_service && (rule.services & services).none()) continue;
        if (!rule.has_any_address &&
            (rule.addresses.is_ipv6 != packet.is_ipv6 || !rule.addresses.local.has(packet.local) ||
             !rule.addresses.remote.has(packet.remote)))
            continue;
        ++(rule.allows ? counts_[slot].passes : counts_[slot].drops);
        return rule.allows;
    }
    return packet.is_ipv6;
}

} // namespace vireo
