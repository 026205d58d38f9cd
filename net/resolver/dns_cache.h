#pragma once

// Remembers what name servers answered, as long as they say, and as the setting for it allows: eight answers,
// each by its name and family. Both kinds of look-up, for a host (`hostent`) and for address information
// (net/sockets/names.h), ask here first.

#include "net/sockets/names.h"

#include <string>
#include <vector>

namespace vireo {

// One address of one name.
struct DnsCacheEntry {
    std::string name;
    std::vector<std::string> aliases; // at most 20
    int family = 0;
    std::vector<uint8_t> address;
    uint32_t time_to_live = 0; // seconds; 0: the entry is free

    bool isUsed() const { return time_to_live > 0; }
};

// The host's address, from the cache or else from the name servers. The entry and what it points to lie in the
// caller's buffer (`host_entry_size` is enough for any). Null when there is no answer.
hostent* _gethostbynamewithcache(const char* name, hostent* result, char* buffer, int size, int family);

// Address information from the cache alone: 0 with a list for `freeaddrinfo`, or why there is none.
inline constexpr int lookup_not_cached = 4;
int getAddrInfoEntryInDNSCache(const addrinfo* hints, const char* name, addrinfo** result);

// Keeps the first address of an answer. 0, also when there was no room for it; -1 without a list or a name.
int setAddrInfoEntryInDnsCache(const addrinfo* list, const char* name, uint32_t time_to_live);

// Forgets a name's answers of one family, or of both (0). Without a name, or with `all`, everything.
void dnsCacheFlush(const char* name, int family, bool all);

// The entry whose name or alias this is, also when the device's domain name is left out. Null when there is
// none. It stays valid while the caller holds the lock.
const DnsCacheEntry* findDnsCacheEntry(const char* name, int family);
void dnsCacheLock();
void dnsCacheUnlock();

int dnsCacheStart(); // start-up only: 0, or -1 when there is no cache and every look-up goes to the servers

} // namespace vireo
