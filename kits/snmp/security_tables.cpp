#include "kits/snmp/security_tables.h"

namespace snmp {

namespace {

constexpr uint32_t udp_ipv4_oid[] = {1, 3, 6, 1, 6, 1, 1}, ipx_oid[] = {1, 3, 6, 1, 6, 1, 5},
                   udp_ipv6_oid[] = {1, 3, 6, 1, 2, 1, 100, 1, 2};

} // namespace

Index UserRow::index() const {
    Index index;
    index.add(engine_id.get(), true);
    index.add(name.get(), true);
    return index;
}

Index GroupRow::index() const {
    Index index;
    index.add(security_model);
    index.add(security_name.get(), true);
    return index;
}

Index AccessRow::index() const {
    Index index;
    index.add(group.get(), true);
    index.add(context.get(), true);
    index.add(security_model);
    index.add(security_level);
    return index;
}

Index NotifyRow::index() const {
    Index index;
    index.add(name.get(), false);
    return index;
}

Index TargetAddressRow::index() const {
    Index index;
    index.add(name.get(), false);
    return index;
}

Index TargetParametersRow::index() const {
    Index index;
    index.add(name.get(), false);
    return index;
}

Index FilterProfileRow::index() const {
    Index index;
    index.add(parameters.get(), false);
    return index;
}

Index FilterRow::index() const {
    Index index;
    index.add(profile.get(), true);
    for (uint32_t arc : subtree.oid())
        index.add(arc);
    return index;
}

bool TargetAddressRow::hasTag(Bytes tag) const {
    auto separates = [](uint8_t octet) {
        return octet == ' ' || octet == '\t' || octet == '\r' || octet == '\n';
    };
    Bytes rest = tags.get();
    while (!rest.empty()) {
        size_t length = static_cast<size_t>(std::ranges::find_if(rest, separates) - rest.begin());
        if (length > 0 && std::ranges::equal(rest.first(length), tag)) return true;
        rest = rest.subspan(std::min(length + 1, rest.size()));
    }
    return false;
}

Oid domainOid(uint8_t domain) {
    switch (domain) {
    case domain_udp_ipv4:
        return udp_ipv4_oid;
    case domain_udp_ipv6:
        return udp_ipv6_oid;
    case domain_ipx:
        return ipx_oid;
    default:
        return {};
    }
}

uint8_t domainWithOid(Oid name) {
    for (uint8_t domain : {domain_udp_ipv4, domain_udp_ipv6, domain_ipx})
        if (equal(name, domainOid(domain))) return domain;
    return 0;
}

} // namespace snmp
