#include "security/remote_address.h"

#include "datastore/dm.h"
#include "net/ipconfig/device_facts.h"
#include "net/sockets/names.h"
#include "net/sockets/socket.h"
#include "net/stack/interface.h"
#include "settings/addresses.h"
#include "settings/ipv6.h"

#include <algorithm>
#include <cstring>

namespace vireo {

int loam_inet_preferred_family() {
    return dmGetUint32D(loamKeyTcpConfigTCPIPv6State, 0) ? family_ipv6 : family_ipv4;
}

static std::vector<sockaddr_storage> addressesOf(const std::string& host, int family, int flags) {
    const addrinfo hints{
        .ai_flags = flags, .ai_family = family, .ai_socktype = socket_stream, .ai_protocol = protocol_tcp};
    addrinfo* list = nullptr;
    std::vector<sockaddr_storage> addresses;
    if (getaddrinfo(host.c_str(), nullptr, &hints, &list) != 0) return addresses;
    for (const addrinfo* each = list; each; each = each->ai_next) {
        sockaddr_storage address;
        std::memcpy(static_cast<void*>(&address), each->ai_addr,
                    std::min<size_t>(static_cast<size_t>(each->ai_addrlen), sizeof address));
        addresses.push_back(address);
    }
    freeaddrinfo(list);
    return addresses;
}

int loam_inet_verify_addr(const std::string& text, sockaddr_storage* address, int* length, int* prefix_length) {
    constexpr size_t longest = 64, most_digits = 3;
    if (text.empty() || text.size() > longest) return 0;
    const size_t slash = text.find('/');
    int prefix = 0;
    if (slash != text.npos) {
        const std::string digits = text.substr(slash + 1);
        if (digits.empty() || digits.size() > most_digits ||
            digits.find_first_not_of("0123456789") != digits.npos)
            return 0;
        prefix = std::stoi(digits);
    }
    const auto found = addressesOf(text.substr(0, slash), family_unspecified, lookup_numeric_host);
    if (found.size() != 1 || prefix > (found[0].ss_family == family_ipv4 ? 32 : 128)) return 0;
    if (prefix_length) *prefix_length = prefix;
    if (length) {
        const int size = found[0].ss_family == family_ipv4 ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
        if (address && *length >= size) std::memcpy(address, &found[0], static_cast<size_t>(size));
        *length = size;
    } else if (address) {
        *address = found[0];
    }
    return 1;
}

static bool isUsableIpv4(uint32_t address) {
    const uint32_t first = swap32(address) >> 24;
    return address != any_ipv4 && address != broadcast_ipv4 && first != 127 && first >> 4 != 14 &&
           address != key_ip_address.get();
}

static bool isUsableIpv6(const uint8_t* address) {
    static constexpr uint8_t none[16] = {}, mapped[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    if (std::equal(mapped, mapped + sizeof mapped, address)) {
        uint32_t ipv4_address;
        std::memcpy(&ipv4_address, address + sizeof mapped, sizeof ipv4_address);
        return isUsableIpv4(ipv4_address);
    }
    const bool is_any_or_loopback = std::equal(none, none + 15, address) && address[15] <= 1;
    if (is_any_or_loopback || address[0] == 0xFF) return false;
    char interface[16];
    if (tcpGetFpDev(interface) != 0) return true;
    const auto own = ipv6Addresses(interface);
    return std::none_of(own.begin(), own.end(), [&](const Ipv6Address& each) {
        return std::equal(each.address, each.address + 16, address);
    });
}

int validIp(const sockaddr_storage& address) {
    if (address.ss_family == family_ipv4)
        return isUsableIpv4(reinterpret_cast<const sockaddr_in&>(address).sin_addr);
    return address.ss_family == family_ipv6 &&
           isUsableIpv6(reinterpret_cast<const sockaddr_in6&>(address).sin6_addr);
}

void setPort(sockaddr_storage* address, uint16_t port) { // both families have it at the same place
    reinterpret_cast<sockaddr_in*>(address)->sin_port = swap16(port);
}

HostAddresses lookUpHost(const std::string& name) {
    const int family = loam_inet_preferred_family() == family_ipv4 ? family_ipv4 : family_unspecified;
    HostAddresses host{.usable = addressesOf(name, family, 0)};
    host.is_known = !host.usable.empty();
    std::erase_if(host.usable, [](const sockaddr_storage& address) { return !validIp(address); });
    return host;
}

} // namespace vireo
