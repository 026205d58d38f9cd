#pragma once

// Names of hosts and services. The host table comes first, then whatever resolver has registered; that one may
// take its time.

#include "net/sockets/socket_address.h"

#include <string>
#include <vector>

namespace vireo {

// ---------------------------------------------------------------------------------------------- the host table

int hostTblInit(); // empties it the first time; later calls do nothing
int hostTblSetup(const char* host_name, uint32_t host_address, const char* target_name,
                 uint32_t target_address);
int hostAdd(const char* name, uint32_t address);    // -1 when the name is known with that address
int hostDelete(const char* name, uint32_t address); // -1 when it is not

int sethostname(const char* name, int length); // the card's own name
int gethostname(char* name, int size);         // -1 when it does not fit

inline constexpr uint32_t no_host = 0xFFFFFFFF;
uint32_t hostGetByName(const char* name);                  // its IPv4 address, or `no_host`
int hostGetByAddr(uint32_t address, char* name, int size); // 0 or -1

struct Resolver {
    std::vector<sockaddr_storage> (*addresses)(const char* name, int family) = nullptr; // family 0: all
    uint32_t (*host)(const char* name) = nullptr;           // its IPv4 address, or `no_host`
    std::string (*name)(const sockaddr* address) = nullptr; // empty: unknown
};
void setResolver(const Resolver& resolver);

// ---------------------------------------------------------------------------------------------------- look-ups

struct addrinfo {
    int ai_flags = 0;
    int ai_family = 0;
    int ai_socktype = 0;
    int ai_protocol = 0;
    int ai_addrlen = 0;
    char* ai_canonname = nullptr;
    sockaddr* ai_addr = nullptr;
    addrinfo* ai_next = nullptr;
};
inline constexpr int lookup_passive = 1, lookup_canonical_name = 2, lookup_numeric_host = 4; // flags

inline constexpr int lookup_bad_flags = 3, lookup_bad_family = 5, lookup_no_memory = 6, lookup_no_name = 8,
                     lookup_bad_service = 9, lookup_bad_type = 10;

// 0 with a list that `freeaddrinfo` takes back, or one of the codes above. Without a node the addresses are the
// card's own.
int getaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result);
void freeaddrinfo(addrinfo* list);
const char* gai_strerror(int code);

inline constexpr int name_numeric_host = 2, name_required = 4, name_numeric_service = 8; // flags
int getnameinfo(const sockaddr* address, int length, char* host, int host_size, char* service, int service_size,
                int flags);

// A host in one record, as the older calls and the resolver's cache have it. It and all that it points to lie in a buffer of
// `host_entry_size` bytes.
struct hostent {
    char* h_name;
    char** h_aliases;
    int h_addrtype, h_length;
    char** h_addr_list;
};
inline constexpr int host_entry_size = 512;

} // namespace vireo
