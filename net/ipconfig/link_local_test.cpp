#include "net/ipconfig/link_local.h"

#include <gtest/gtest.h>

using namespace vireo;

TEST(LinkLocalCandidates, FollowFromTheHardwareAddress) {
    const struct {
        uint8_t mac[6];
        uint32_t first, second;
    } cases[] = {
        {{2, 0, 0, 0x0A, 0x1B, 0x2C}, ipv4(169, 254, 48, 49), ipv4(169, 254, 88, 147)},
        {{2, 0x42, 0xAC, 0x11, 0, 2}, ipv4(169, 254, 181, 26), ipv4(169, 254, 158, 148)},
    };
    for (const auto& c : cases) {
        LinkLocalCandidates candidates;
        candidates.seed(c.mac);
        EXPECT_EQ(candidates.next(0), c.first);
        EXPECT_EQ(candidates.next(0), c.second);
        candidates.seed(c.mac);
        EXPECT_EQ(candidates.next(c.first), c.second) << "the address that failed is passed over";
    }
}
