#include "discovery/slp/slp.h"

#include "platform/bytes.h"
#include "tests/support/network/server_lan.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

TEST(Slp, KnowsWhoHasAnswered) {
    const uint32_t own = ipv4(10, 1, 2, 3);
    for (const char* list : {"10.1.2.3", "10.1.2.4,10.1.2.3", "10.1.2.3,10.1.2.4", "10.1.2.300", "10.1.2", "x",
                             ",", "10.1.2.4;10.1.2.5", "99999999999.1.1.1"})
        EXPECT_TRUE(isAnsweredBy(list, own)) << list;
    for (const char* list : {"", "10.1.2.30", "110.1.2.3", "10.1.2.4,10.1.2.5"})
        EXPECT_FALSE(isAnsweredBy(list, own)) << list;
}

TEST(Slp, RepliesFitIntoOneDatagram) {
    SlpFacts facts{.product = "K1234A", .ip_address = ipv4(10, 1, 2, 3), .host = "", .device_id = ""};
    const std::string reply = slpReply(0x1234, facts);
    EXPECT_EQ(reply.substr(0, 12), std::string("\1\7\0", 3) + static_cast<char>(reply.size()) +
                                       std::string("\0\0en\0\3\x12\x34", 8));
    EXPECT_TRUE(reply.ends_with("(x-qv-ip=010.001.002.003)(x-qv-hn=0)(x-qv-p1=0)")) << reply;

    facts.device_id = std::string(1024, 'x');
    EXPECT_TRUE(slpReply(1, facts).ends_with("xx)"));
    facts.device_id += 'x';
    EXPECT_TRUE(slpReply(1, facts).ends_with("(x-qv-p1=0)"));
    facts.host = std::string(1400, 'h');
    EXPECT_EQ(slpReply(1, facts), "");
}

TEST_F(ServerLan, SlpSaysTheNewNameOnceTheCableIsBack) {
    vireo_slpinit();
    ASSERT_EQ(vireo_slpactv(), 0);
    EXPECT_TRUE(heard(600).back().data.find("(x-qv-hn=first)") != std::string::npos);
    plugCable(false);
    key_host_name.set("second");
    EXPECT_TRUE(heard(60).empty());
    plugCable(true);
    const auto announced = heard(2);
    ASSERT_EQ(announced.size(), 1u);
    EXPECT_TRUE(announced[0].data.find("(x-qv-hn=second)") != std::string::npos);
}

} // namespace
} // namespace vireo
