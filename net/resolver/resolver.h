#pragma once

// The resolver: asks name servers for the addresses of hosts. Look-ups go through net/sockets/names.h, which comes here
// for what the host table does not know.

#include "net/resolver/dns_message.h"

#include <string>
#include <vector>

namespace vireo {

struct ResolverParameters {
    std::string domain;
    std::vector<std::string> search;  // where short names are looked for, after the domain
    std::vector<std::string> servers; // addresses as text, in the order in which they are asked
    bool operator==(const ResolverParameters&) const = default;
};
inline constexpr size_t most_name_servers = 4;

void vireo_resolvParamsSet(const ResolverParameters& parameters);
void vireo_resolvParamsGet(ResolverParameters* parameters);

// Asks the servers one after the other; waits some seconds for each, and starts over once. A name without a dot
// is looked for in the domains first, any other as it stands first. An answer that is not `found` means that
// there is none.
DnsAnswer askNameServers(const std::string& name, DnsType type);

// Sends a query as it stands to the servers in their order. The first answer with the same number; empty without one.
std::vector<uint8_t> askNameServersAsIs(std::span<const uint8_t> query);

int resolvInit(); // start-up only, with the stack running: 0, or -1 when answers cannot be kept

} // namespace vireo
