#include "net/ipconfig/addresses.h"

#include "platform/bytes.h"

#include <gtest/gtest.h>
#include <vector>

using namespace vireo;

namespace {

TEST(Addresses, HostsAreToldFromNetworksAndBroadcasts) {
    const struct {
        uint32_t address, mask;
        bool valid;
    } cases[] = {
        {ipv4(192, 168, 1, 7), 0, true},
        {ipv4(192, 168, 1, 0), 0, false},
        {ipv4(192, 168, 1, 255), 0, false},
        {ipv4(224, 0, 0, 1), 0, false},
        {0, 0, false},
        {ipv4(255, 255, 255, 255), 0, false},
        {ipv4(10, 1, 2, 63), ipv4(255, 255, 255, 192), false},
        {ipv4(10, 1, 2, 62), ipv4(255, 255, 255, 192), true},
    };
    for (const auto& c : cases)
        EXPECT_EQ(tcpMgrValidateIP2(c.address, c.mask, 0), c.valid) << dottedForm(c.address);
    EXPECT_FALSE(tcpMgrValidateIP2(ipv4(10, 0, 0, 1), 0, ipv4(10, 0, 0, 1)));
}

TEST(Addresses, MasksAreLeadingOnes) {
    for (uint32_t mask : {0u, ipv4(128, 0, 0, 0), ipv4(255, 255, 240, 0), ipv4(255, 255, 255, 254)})
        EXPECT_TRUE(tcpMgrValidateSubnetMask(mask)) << dottedForm(mask);
    for (uint32_t mask : {ipv4(255, 255, 255, 255), ipv4(255, 0, 255, 0), ipv4(0, 0, 0, 1)})
        EXPECT_FALSE(tcpMgrValidateSubnetMask(mask)) << dottedForm(mask);
}

TEST(Addresses, TextsAreCheckedToTheEnd) {
    const struct {
        bool (*check)(std::string_view);
        std::vector<std::string> good, bad;
    } cases[] = {
        {tcpMgrValidateIP,
         {"1.2.3.4", "255.255.255.255"},
         {"", "1.2.3", "1.2.3.4.", "1.2.3.256", "1.2.3.0004", "a.b.c.d", "1..2.3"}},
        {tcpMgrValidateHostName, {"QRA0A1B2C", "a_b-c", std::string(33, 'x') + "."}, {"", "a.b", "a b"}},
        {tcpMgrValidateDomainName,
         {"", "example.com", "a-b.c_d", "x.y-"},
         {".", "a..b", "-a", "a-.b", std::string(64, 'a')}},
        {tcpMgrValidatePassword, {"", "secret word 1234"}, {"seventeen letters", "a\tb"}},
        {tcpMgrValidateSmtpServerId,
         {"", "mailhost", "smtp://mailhost:25", "SMTP://10.0.0.1"},
         {"http://mailhost", "mailhost/x", "smtp://", "mail:0", "mail:99999", "10.0.0.256"}},
    };
    for (const auto& c : cases) {
        for (const auto& text : c.good)
            EXPECT_TRUE(c.check(text)) << text;
        for (const auto& text : c.bad)
            EXPECT_FALSE(c.check(text)) << text;
    }
}

TEST(Addresses, HexadecimalTextFillsExactlyTheBytesAskedFor) {
    uint8_t bytes[4] = {};
    EXPECT_EQ(qvUtilConvertHex("0a1B2", bytes, 3), 0);
    EXPECT_EQ(bytes[0], 0x0A);
    EXPECT_EQ(bytes[2], 2);
    bytes[2] = 99;
    EXPECT_EQ(qvUtilConvertHex("010203", bytes, 2), -1);
    EXPECT_EQ(bytes[2], 99) << "nothing is written beyond what was asked for";
    EXPECT_EQ(qvUtilConvertHex("01g2", bytes, 2), -1);
    EXPECT_EQ(qvUtilConvertHex("01", bytes, 2), -1);
}

} // namespace
