#include "net/sockets/names.h"

#include "net/sockets/address_text.h"
#include "net/sockets/socket.h"
#include "net/stack/interface.h"
#include "platform/errors.h"
#include "platform/symbols.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <memory>

namespace vireo {
namespace {

struct Host {
    std::string name;
    uint32_t address;
};
std::vector<Host> hosts;
std::string own_name;
Resolver resolver;

struct Service {
    const char* name;
    uint16_t port;
};
constexpr Service services[] = {{"ftp", 21},     {"telnet", 23},   {"smtp", 25},    {"domain", 53},
                                {"tftp", 69},    {"http", 80},     {"snmp", 161},   {"slp", 427},
                                {"svrloc", 427}, {"https", 443},   {"syslog", 514}, {"printer", 515},
                                {"ipp", 631},    {"snmptrap", 162}};

// The port, or -1 for a service that is none.
int portOf(const char* service) {
    if (!service || !*service) return 0;
    char* end;
    const unsigned long number = std::strtoul(service, &end, 10);
    if (*service >= '0' && *service <= '9' && !*end) return number <= 0xFFFF ? int(number) : -1;
    const auto known =
        std::find_if(std::begin(services), std::end(services),
                     [service](const Service& candidate) { return !std::strcmp(candidate.name, service); });
    return known == std::end(services) ? -1 : known->port;
}

template<class Address>
sockaddr_storage stored(const Address& address) {
    sockaddr_storage result;
    std::memcpy(static_cast<void*>(&result), &address, sizeof address);
    return result;
}

// An interface behind a "%" belongs to a link-local address.
std::vector<sockaddr_storage> numeric(const char* text, int family) {
    sockaddr_in ipv4;
    if (family != family_ipv6 && inet_pton(family_ipv4, text, &ipv4.sin_addr) == 1) return {stored(ipv4)};
    const char* const scope = std::strchr(text, '%');
    const std::string plain(text, scope ? size_t(scope - text) : std::strlen(text));
    sockaddr_in6 ipv6;
    if (family == family_ipv4 || inet_pton(family_ipv6, plain.c_str(), ipv6.sin6_addr) != 1) return {};
    if (scope) ipv6.sin6_scope_id = interfaceIndex(scope + 1);
    if (scope && ipv6.sin6_scope_id == 0) return {};
    return {stored(ipv6)};
}

std::vector<sockaddr_storage> ownAddresses(bool passive, int family) {
    std::vector<sockaddr_storage> result;
    if (family != family_ipv6) result.push_back(stored(ipv4Address(passive ? any_ipv4 : loopback_ipv4, 0)));
    if (family != family_ipv4) {
        sockaddr_in6 address;
        address.sin6_addr[15] = !passive;
        result.push_back(stored(address));
    }
    return result;
}

uint32_t addressInHostTable(const char* name) {
    const auto known = std::find_if(hosts.begin(), hosts.end(), [=](auto& host) { return host.name == name; });
    return known == hosts.end() ? no_host : known->address;
}

std::vector<sockaddr_storage> named(const char* name, int family) {
    const uint32_t known = family == family_ipv6 ? no_host : addressInHostTable(name);
    if (known != no_host) return {stored(ipv4Address(known, 0))};
    return resolver.addresses ? resolver.addresses(name, family) : std::vector<sockaddr_storage>();
}

addrinfo* describe(const sockaddr_storage& address, int port, int type, int protocol,
                   const char* canonical_name) {
    auto entry = std::make_unique<addrinfo>();
    auto* own = new sockaddr_storage(address);
    storeBig16(own->ss_data, uint32_t(port)); // both families have it at the same place
    entry->ai_family = address.ss_family;
    entry->ai_socktype = type;
    entry->ai_protocol = protocol;
    entry->ai_addrlen = address.ss_len;
    entry->ai_addr = reinterpret_cast<sockaddr*>(own);
    if (canonical_name) {
        entry->ai_canonname = new char[std::strlen(canonical_name) + 1];
        std::strcpy(entry->ai_canonname, canonical_name);
    }
    return entry.release();
}

int copyText(const char* from, char* to, int size) {
    if (int(std::strlen(from)) >= size) return -1;
    std::strcpy(to, from);
    return 0;
}

} // namespace

// ---------------------------------------------------------------------------------------------- the host table

int hostTblInit() {
    return 0;
}

int hostTblSetup(const char* host_name, uint32_t host_address, const char* target_name,
                 uint32_t target_address) {
    hostAdd("localhost", loopback_ipv4);
    hostAdd(host_name, host_address);
    if (target_name && *target_name) {
        sethostname(target_name, int(std::strlen(target_name)));
        hostAdd(target_name, target_address);
    }
    return 0;
}

int hostAdd(const char* name, uint32_t address) {
    if (!name || !*name || address == any_ipv4) return -1;
    const bool known = std::any_of(hosts.begin(), hosts.end(), [=](const Host& host) {
        return host.name == name && host.address == address;
    });
    if (!known) hosts.push_back({name, address});
    return known ? -1 : 0;
}

int hostDelete(const char* name, uint32_t address) {
    return std::erase_if(hosts, [=](const Host& host) { return host.name == name && host.address == address; })
               ? 0
               : -1;
}

int sethostname(const char* name, int length) {
    own_name.assign(name, size_t(std::max(length, 0)));
    return 0;
}

int gethostname(char* name, int size) {
    return copyText(own_name.c_str(), name, size);
}

void setResolver(const Resolver& new_resolver) {
    resolver = new_resolver;
}

uint32_t hostGetByName(const char* name) {
    if (!name || !*name) return no_host;
    uint32_t address;
    if (inet_pton(family_ipv4, name, &address) == 1) return address;
    address = addressInHostTable(name);
    return address == no_host && resolver.host ? resolver.host(name) : address;
}

static const ConsoleRoutine offer_look_up{"hostGetByName", hostGetByName};

int hostGetByAddr(uint32_t address, char* name, int size) {
    for (const Host& host : hosts) {
        if (host.address == address) return copyText(host.name.c_str(), name, size);
    }
    const sockaddr_in wanted = ipv4Address(address, 0);
    const std::string found = resolver.name ? resolver.name(reinterpret_cast<const sockaddr*>(&wanted)) : "";
    return found.empty() ? -1 : copyText(found.c_str(), name, size);
}

// ---------------------------------------------------------------------------------------------------- look-ups

int getaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result) {
    const addrinfo wanted = hints ? *hints : addrinfo{};
    *result = nullptr;
    if (!node && !service) return lookup_no_name;
    if (wanted.ai_flags & ~(lookup_passive | lookup_canonical_name | lookup_numeric_host))
        return lookup_bad_flags;
    const int family = wanted.ai_family;
    if (family != family_unspecified && family != family_ipv4 && family != family_ipv6)
        return lookup_bad_family;
    const int port = portOf(service);
    if (port < 0) return lookup_bad_service;

    const bool passive = wanted.ai_flags & lookup_passive;
    std::vector<sockaddr_storage> found = node ? numeric(node, family) : ownAddresses(passive, family);
    if (found.empty() && !(wanted.ai_flags & lookup_numeric_host)) found = named(node, family);
    if (found.empty()) return lookup_no_name;

    struct Kind {
        int type, protocol;
    };
    const char* name = wanted.ai_flags & lookup_canonical_name ? node : nullptr;
    addrinfo** end = result;
    for (const sockaddr_storage& address : found) {
        for (const Kind& it : {Kind{socket_stream, protocol_tcp}, Kind{socket_datagram, protocol_udp}}) {
            if (wanted.ai_socktype && wanted.ai_socktype != it.type) continue;
            if (wanted.ai_protocol && wanted.ai_protocol != it.protocol) continue;
            *end = describe(address, port, it.type, it.protocol, std::exchange(name, nullptr));
            end = &(*end)->ai_next;
        }
    }
    return *result ? 0 : lookup_bad_type;
}

void freeaddrinfo(addrinfo* list) {
    while (list) {
        delete[] list->ai_canonname;
        delete reinterpret_cast<sockaddr_storage*>(list->ai_addr);
        delete std::exchange(list, list->ai_next);
    }
}

const char* gai_strerror(int code) {
    switch (code) {
    case 0:
        return "success";
    case lookup_bad_flags:
        return "invalid flags";
    case lookup_bad_family:
        return "address family not supported";
    case lookup_no_memory:
        return "out of memory";
    case lookup_no_name:
        return "name or service not known";
    case lookup_bad_service:
        return "service not known";
    case lookup_bad_type:
        return "socket type not supported";
    default:
        return "unknown error";
    }
}

int getnameinfo(const sockaddr* address, int length, char* host, int host_size, char* service, int service_size,
                int flags) {
    const int family = address ? address->sa_family : 0;
    if ((family != family_ipv4 && family != family_ipv6) || length < int(sizeof(sockaddr_in)))
        return lookup_bad_family;
    if (service && service_size > 0) {
        const int port = loadBig16(address->sa_data);
        const auto known = std::find_if(std::begin(services), std::end(services),
                                        [port](const Service& candidate) { return candidate.port == port; });
        const bool by_name = known != std::end(services) && !(flags & name_numeric_service);
        if (copyText(by_name ? known->name : std::to_string(port).c_str(), service, service_size) < 0)
            return lookup_no_memory;
    }
    if (!host || host_size <= 0) return 0;
    if (!(flags & name_numeric_host)) {
        const uint32_t ipv4 = family == family_ipv4 ? loadLittle32(address->sa_data + 2) : any_ipv4;
        if (ipv4 != any_ipv4 && hostGetByAddr(ipv4, host, host_size) == 0) return 0;
        const std::string found = family == family_ipv6 && resolver.name ? resolver.name(address) : "";
        if (!found.empty() && copyText(found.c_str(), host, host_size) == 0) return 0;
        if (flags & name_required) return lookup_no_name;
    }
    const void* bytes = address->sa_data + (family == family_ipv4 ? 2 : 6);
    return inet_ntop(family, bytes, host, host_size) ? 0 : lookup_no_memory;
}

} // namespace vireo
