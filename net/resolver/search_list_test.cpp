#include "net/resolver/search_list.h"

#include "net/resolver/dns_message.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(SearchList, LaterNamesPointBackIntoEarlierOnes) {
    const SuffixList suffixes = {"test.dns.com", "test2.dns.com", "test8.test2.dns.com"};
    const Bytes stored = {0x04, 0x74, 0x65, 0x73, 0x74, 0x03, 0x64, 0x6E, 0x73, 0x03,
                          0x63, 0x6F, 0x6D, 0x00, 0x05, 0x74, 0x65, 0x73, 0x74, 0x32,
                          0xC0, 0x05, 0x05, 0x74, 0x65, 0x73, 0x74, 0x38, 0xC0, 0x0E};
    EXPECT_EQ(resolverEncodeDNSSearchList(suffixes), stored);
    EXPECT_EQ(resolverDecodeDNSSearchList(stored), suffixes);
}

TEST(SearchList, KeepsWhatIsANameOnceAndWhatFits) {
    SuffixList many = {"a.example", "", "A.Example", "b..example", std::string(64, 'x'), "b.example."};
    EXPECT_EQ(resolverDecodeDNSSearchList(resolverEncodeDNSSearchList(many)),
              (SuffixList{"a.example", "b.example"}));
    many.clear();
    for (int i = 0; i < 40; ++i)
        many.push_back("domain-number-" + std::to_string(i) + ".example");
    const Bytes list = resolverEncodeDNSSearchList(many);
    EXPECT_LE(list.size(), longest_stored_list);
    const SuffixList kept = resolverDecodeDNSSearchList(list);
    EXPECT_EQ(kept, SuffixList(many.begin(), many.begin() + static_cast<long>(kept.size())));
    EXPECT_GE(kept.size(), 10u);
}

TEST(SearchList, DamagedListsEndWhereTheyAreDamaged) {
    const struct {
        const char* what;
        Bytes list;
    } cases[] = {{"points at itself", {1, 'a', 0, 0xC0, 3}},
                 {"points forward", {1, 'a', 0, 0xC0, 5, 1, 'b', 0}},
                 {"two that point at each other", {1, 'a', 0, 1, 'b', 0xC0, 3}},
                 {"a label past the end", {1, 'a', 0, 9, 'b'}},
                 {"half a pointer", {1, 'a', 0, 0xC0}},
                 {"no end", {1, 'a', 0, 1, 'b'}}};
    for (const auto& it : cases)
        EXPECT_EQ(resolverDecodeDNSSearchList(it.list), SuffixList{"a"}) << it.what;
}

} // namespace
} // namespace vireo
