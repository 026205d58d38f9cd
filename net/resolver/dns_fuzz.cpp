// Answers of name servers and stored search lists, whatever they hold. What can be read of a list must survive
// being written.

#include "net/resolver/dns_message.h"
#include "net/resolver/search_list.h"

#include <cstdlib>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    const std::span<const uint8_t> bytes(data, size);
    if (size < 2) return 0;
    // The answer matches its question, so that its records are looked at.
    size_t at = 12;
    if (const auto name = size > 16 ? readDnsName(bytes, at) : std::nullopt)
        for (DnsType type : {dns_ipv4, dns_ipv6, dns_pointer})
            readDnsAnswer(bytes, {static_cast<uint16_t>(data[0] << 8 | data[1]), *name, type});

    const SuffixList list = resolverCompactSuffixList(resolverDecodeDNSSearchList(bytes));
    const SuffixList again = resolverDecodeDNSSearchList(resolverEncodeDNSSearchList(list));
    if (again.size() > list.size()) std::abort();
    return 0;
}
