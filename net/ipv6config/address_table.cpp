#include "net/ipv6config/address_table.h"

#include "datastore/dm.h"
#include "net/ipv6config/address_kinds.h"

namespace vireo {

namespace {

int indexOf(const AddressFilter& wanted) {
    qvIPv6AddrInfo_t record;
    for (int i = 0; i < most_ipv6_addresses; ++i)
        if (dmGetStruct(key_ipv6_addresses, &record, i) == sizeof record && wanted(record)) return i;
    return -1;
}

AddressFilter is(Ipv6AddressType type) {
    return [type](const qvIPv6AddrInfo_t& record) { return record.type == type; };
}
AddressFilter is(const Ipv6Bytes& address) {
    return [address](const qvIPv6AddrInfo_t& record) {
        return record.type != ipv6_free && ipv6Bytes(record.address) == address;
    };
}

} // namespace

std::optional<qvIPv6AddrInfo_t> findAddress(const AddressFilter& wanted) {
    const int index = indexOf(wanted);
    qvIPv6AddrInfo_t record;
    if (index < 0 || dmGetStruct(key_ipv6_addresses, &record, index) < 0) return std::nullopt;
    return record;
}
std::optional<qvIPv6AddrInfo_t> findAddress(const Ipv6Bytes& address) {
    return findAddress(is(address));
}
std::optional<qvIPv6AddrInfo_t> findAddress(Ipv6AddressType type) {
    return findAddress(is(type));
}
bool isAutomaticAddress(const Ipv6Bytes& address) {
    const auto entry = findAddress(address);
    return entry && entry->type != ipv6_manual && entry->state == 1;
}

void ipv6_set_address(const qvIPv6AddrInfo_t& record) {
    int index = indexOf(is(ipv6Bytes(record.address)));
    if (index < 0 && record.type != ipv6_stateless) index = indexOf(is(record.type));
    if (index < 0) index = indexOf(is(ipv6_free));
    if (index >= 0) dmSetStruct(key_ipv6_addresses, &record, sizeof record, index);
}

void clearAddresses(const AddressFilter& unwanted) {
    const qvIPv6AddrInfo_t free{};
    for (int index; (index = indexOf([&](const auto& r) { return r.type != ipv6_free && unwanted(r); })) >= 0;)
        if (dmSetStruct(key_ipv6_addresses, &free, sizeof free, index) < 0) return;
}

} // namespace vireo
