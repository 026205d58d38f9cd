#include "older_api/boot_config.h"

#include "net/stack/interface.h"
#include "tests/support/network/wire_port.h"

#include <gtest/gtest.h>

namespace vireo {

TEST(BootConfig, SetsAnAddressByHand) {
    WirePort::start();
    EXPECT_EQ(usrNetBootConfig("test", 0, "10.9.8.7", 0xFFFF0000, "10.9.0.1"), 0);
    Ipv4Settings settings;
    ASSERT_TRUE(ipv4Settings(test_interface, &settings));
    EXPECT_EQ(settings.address, ipv4(10, 9, 8, 7));
    EXPECT_EQ(settings.mask, ipv4(255, 255, 0, 0));
    EXPECT_EQ(settings.gateway, ipv4(10, 9, 0, 1));
    EXPECT_EQ(usrNetBootConfig("test", 0, "10.9.8.8", 0, ""), 0);
    EXPECT_EQ(usrNetBootConfig("test", 0, "", 0, ""), -1);
    EXPECT_EQ(usrNetBootConfig("other", 1, "10.9.8.8", 0, ""), -1);
}

} // namespace vireo
