#include "discovery/ddns/ddns.h"

#include "platform/bytes.h"
#include "settings/dhcp.h"
#include "tests/support/network/server_lan.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

TEST(Ddns, ReverseZonesEndAtWholeNumbers) {
    const struct {
        uint32_t mask;
        std::string zone;
    } cases[] = {
        {ipv4(255, 255, 255, 0), "\0015\0010\00210"},
        {ipv4(255, 255, 254, 0), "\0015\0010\00210"},
        {ipv4(255, 255, 255, 128), "\0015\0010\00210"},
        {ipv4(255, 255, 0, 0), "\0010\00210"},
        {ipv4(255, 0, 0, 0), "\00210"},
    };
    for (const auto& c : cases) {
        const std::string update = ddnsAddressUpdate(
            1, {.host = "p", .domain = "example.com", .address = ipv4(10, 0, 5, 7), .mask = c.mask});
        EXPECT_EQ(update.substr(12, c.zone.size() + 8), c.zone + "\7in-addr") << c.mask;
    }
}

TEST(Ddns, TheLongestNamesFit) {
    std::string domain;
    while (domain.size() < 200)
        domain += std::string(49, 'd') + '.';
    const std::string host(32, 'h');
    const std::string update = ddnsAddressUpdate(
        1, {.host = host, .domain = domain, .address = ipv4(10, 0, 5, 7), .mask = ipv4(255, 255, 255, 0)});
    EXPECT_LE(update.size(), 512u);
    const size_t name = 1 + host.size() + domain.size() + 1;
    EXPECT_EQ(loadBig16(update.data() + update.size() - name - 2), name);
}

TEST_F(ServerLan, DnsHearsOfANewNameOnceTheCableIsBack) {
    answer = [](const Datagram& update) {
        std::string reply = update.data.substr(0, 12);
        reply[2] = static_cast<char>(0xA8);
        return reply;
    };
    const DdnsEntry first{.host = "first", .domain = "example.com", .address = test_address, .mask = test_mask};
    DdnsEntry second = first;
    second.host = "second";
    const auto text = [](const Datagram& update) { return update.data.substr(2); }; // all but its number
    key_domain_name.set(first.domain);
    key_primary_dns.set(ipv4(10, 1, 2, 21));
    key_ddns_update.set(true);
    ASSERT_EQ(AppDdnsStart(), 0);
    EXPECT_EQ(heard(60).size(), 2u) << "name and address";

    plugCable(false);
    for (const char* name : {"a", "b", "c", "second"}) {
        key_host_name.set(name);
        EXPECT_TRUE(heard(600).empty());
    }
    plugCable(true);
    const auto updates = heard(60);
    ASSERT_GE(updates.size(), 3u);
    EXPECT_EQ(text(updates.front()), ddnsNameUpdate(0, first, DdnsChange::take_out).substr(2));
    EXPECT_EQ(text(updates.end()[-2]), ddnsNameUpdate(0, second).substr(2));
    EXPECT_EQ(text(updates.back()), ddnsAddressUpdate(0, second).substr(2));
}

} // namespace
} // namespace vireo
