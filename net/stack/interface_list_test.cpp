#include "net/stack/interface_list.h"

#include "net/stack/hooks.h"
#include "net/stack/interface.h"
#include "tests/support/network/wire_port.h"

#include <cstring>
#include <gtest/gtest.h>

namespace vireo {
namespace {

TEST(InterfaceList, TellsIpv4AddressesAndLeavesLoopbackOut) {
    WirePort::start();
    ifi_info* list = get_ifi_info(family_ipv4, without_loopback);
    ASSERT_TRUE(list);
    EXPECT_STREQ(list->ifi_name, test_interface);
    EXPECT_EQ(list->ifi_next, nullptr);
    EXPECT_EQ(list->ifi_hlen, mac_length);
    EXPECT_EQ(std::memcmp(list->ifi_haddr, test_station, mac_length), 0);
    EXPECT_EQ(reinterpret_cast<sockaddr_in*>(list->ifi_addr)->sin_addr, test_address);
    EXPECT_EQ(reinterpret_cast<sockaddr_in*>(list->ifi_brdaddr)->sin_addr, ipv4(10, 1, 2, 255));
    EXPECT_EQ(reinterpret_cast<sockaddr_in*>(list->ifi_netmask)->sin_addr, test_mask);
    free_ifi_info(list);

    list = get_ifi_info(family_ipv4, 0);
    ASSERT_TRUE(list);
    ASSERT_TRUE(list->ifi_next);
    free_ifi_info(list);
    EXPECT_EQ(get_ifi_info(17, 0), nullptr);
}

TEST(InterfaceList, TellsEveryIpv6AddressWithItsLifetimes) {
    WirePort::start();
    ipv6StartLinkLocal(test_interface);
    ipv6Add(test_interface,
            {.address = {0x20, 1, 0xD, 0xB8}, .prefix_length = 56, .valid = 100, .preferred = 50});
    ifi_info* list = get_ifi_info(family_ipv6, with_aliases | without_loopback);
    ASSERT_TRUE(list && list->ifi_next);
    EXPECT_EQ(list->ifi_myflags, 0);
    EXPECT_EQ(list->ifi_valid, -1);
    const ifi_info& second = *list->ifi_next;
    EXPECT_EQ(second.ifi_myflags, ifi_info::alias);
    EXPECT_STREQ(second.ifi_name, test_interface);
    EXPECT_EQ(second.ifi_prefixlen, 56);
    EXPECT_EQ(second.ifi_valid, 100);
    EXPECT_EQ(second.ifi_preferred, 50);
    EXPECT_EQ(second.ifi_v6flags, ipv6_tentative);
    free_ifi_info(list);
}

TEST(InterfaceList, WritesDurationsFromTheFirstUnitThatCounts) {
    EXPECT_STREQ(sec2str(59), "59s");
    EXPECT_STREQ(sec2str(3661), "1h1m1s");
    EXPECT_STREQ(sec2str(86400), "1d0h0m0s");
}

TEST(InterfaceList, VerifiesNumericAddressesWithPrefixLengths) {
    struct Case {
        const char* text;
        int valid, prefix_length;
    };
    for (const Case& it : {Case{"10.1.2.3", 1, 0},
                           {"10.1.2.3/32", 1, 32},
                           {"10.1.2.3/33", 0, 0},
                           {"fe80::1/128", 1, 128},
                           {"fe80::1/129", 0, 0},
                           {"10.1.2.3/", 1, 0},
                           {"10.1.2.3/0024", 0, 0},
                           {"10.1.2.3/2a", 0, 0},
                           {"10.1.2", 0, 0},
                           {"printer", 0, 0},
                           {"", 0, 0}}) {
        int prefix_length = -1;
        EXPECT_EQ(inet_verify_addr(it.text, nullptr, nullptr, &prefix_length), it.valid) << it.text;
        EXPECT_EQ(prefix_length, it.prefix_length) << it.text;
    }
    sockaddr_in address;
    int length = 8;
    EXPECT_EQ(inet_verify_addr("10.1.2.3", reinterpret_cast<sockaddr*>(&address), &length, nullptr), 0)
        << "no room";
    length = sizeof address;
    EXPECT_EQ(inet_verify_addr("10.1.2.3", reinterpret_cast<sockaddr*>(&address), &length, nullptr), 1);
    EXPECT_EQ(address.sin_addr, ipv4(10, 1, 2, 3));
}

} // namespace
} // namespace vireo
