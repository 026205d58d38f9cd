#include "discovery/ddns/ddns.h"

#include "platform/bytes.h"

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

} // namespace
} // namespace vireo
