#pragma once

// The table of the device's IPv6 addresses in the data store. Of each kind there is one, but for those that routers make.

#include "net/ipv6config/dhcpv6_message.h"
#include "settings/ipv6.h"

#include <functional>
#include <optional>

namespace vireo {

using AddressFilter = std::function<bool(const qvIPv6AddrInfo_t&)>;

std::optional<qvIPv6AddrInfo_t> findAddress(const AddressFilter& wanted);
std::optional<qvIPv6AddrInfo_t> findAddress(const Ipv6Bytes& address);
std::optional<qvIPv6AddrInfo_t> findAddress(Ipv6AddressType type);
bool isAutomaticAddress(const Ipv6Bytes& address); // the device has it, from a router or by DHCPv6

// Takes the place of the same address, or of the one of that kind, or a free one. Without a free one nothing happens.
void ipv6_set_address(const qvIPv6AddrInfo_t& record);
void clearAddresses(const AddressFilter& unwanted);

} // namespace vireo
