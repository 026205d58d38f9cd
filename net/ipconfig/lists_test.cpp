#include "net/ipconfig/host_access.h"

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "datastore/setting_facts.h"
#include "net/ipconfig/line_values.h"
#include "platform/alarm.h"
#include "settings/system.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr Key extra_port = 0x88011031, extra_port_count = 0x88011034;
constexpr uint32_t class_b = ipv4(255, 255, 0, 0);

// The lists that the line interface edits with one word at a time.
struct ListsTest : testing::Test {
    void SetUp() override {
        tmInit();
        nmInit();
        dmInit(1, dm_mode_no_writer);
        TransactionManagerInit();
        ASSERT_EQ(vireoAclInit(), 0);
        static constexpr SettingFacts ports[] = {
            {.key = extra_port, .count = 2, .counted_by = extra_port_count}, {.key = extra_port_count}};
        ASSERT_EQ(keepSettings(ports), 0);
        dmKeepUint32(key_enabled_stacks, 0xAA00003E);
    }
    static uint32_t allow(uint32_t address, uint32_t mask) {
        ConfigSession session(source_telnet | session_read_write);
        const AccessEntry entry{address, mask};
        const int result = qvUtilProcessAccessList(session.handle(), key_access_list, &entry, sizeof entry, 0);
        if (result == 0) session.commit();
        return uint32_t(result);
    }
    static uint32_t addPort(const char* port) {
        ConfigSession session(source_telnet | session_read_write);
        const int result = qvUtilProcess9100RawPortList(session.handle(), extra_port, port, 0);
        if (result == 0) session.commit();
        return uint32_t(result);
    }
};

TEST_F(ListsTest, OnlyListedHostsMayComeOnceThereIsAList) {
    const uint32_t near = ipv4(10, 1, 2, 3), far = ipv4(10, 2, 0, 1);
    EXPECT_TRUE(tcpValidateHost(far)) << "no list yet";
    EXPECT_EQ(allow(ipv4(10, 1, 0, 0), class_b), 0u);
    EXPECT_TRUE(tcpValidateHost(near) && tcpValidateHost(ipv4(127, 0, 0, 1)));
    EXPECT_FALSE(tcpValidateHost(far) || qvUtilTcpValidateHost(ipv4(127, 0, 0, 1)));
    EXPECT_EQ(allow(ipv4(10, 1, 0, 0), class_b), 0xA0000014) << "known already";

    sockaddr_in6 mapped;
    mapped.sin6_addr[10] = mapped.sin6_addr[11] = 0xFF;
    storeLittle32(mapped.sin6_addr + 12, far);
    EXPECT_FALSE(validateIpHost(reinterpret_cast<const sockaddr*>(&mapped)));
    mapped.sin6_addr[0] = 0xFD;
    EXPECT_TRUE(validateIpHost(reinterpret_cast<const sockaddr*>(&mapped))) << "a host of IPv6";

    for (uint8_t i = 1; i < 10; ++i)
        EXPECT_EQ(allow(ipv4(10, 9, 9, i), 0), 0u);
    EXPECT_EQ(allow(ipv4(10, 9, 9, 77), 0), 0xA0000012) << "ten are enough";
    EXPECT_TRUE(tcpValidateHost(ipv4(10, 9, 9, 9)));
    EXPECT_EQ(allow(0, 0), 0u);
    EXPECT_TRUE(tcpValidateHost(far)) << "cleared";
}

TEST_F(ListsTest, TwoExtraPortsAndTheSwitchesOfTheStacks) {
    EXPECT_EQ(addPort("3001"), 0u);
    EXPECT_EQ(addPort("3001"), 0u);
    EXPECT_EQ(addPort("3002"), 0u);
    EXPECT_EQ(addPort("3003"), 0xA0000012);
    EXPECT_EQ(addPort("30x"), 0xA000000D);
    EXPECT_EQ(dmGetUint32D(extra_port_count, 0), 2u);
    EXPECT_EQ(dmGetUint32D(extra_port, 0, 1), 3002u);
    EXPECT_EQ(addPort("0"), 0u);
    EXPECT_EQ(dmGetUint32D(extra_port, 9, 0) + dmGetUint32D(extra_port_count, 9), 0u);

    ConfigSession session(source_telnet | session_read_write);
    uint32_t on = 0;
    EXPECT_EQ(qvUtilGetVrStackState(session.handle(), key_tcp_ip_state, &on), 0);
    EXPECT_EQ(on, 1u);
    EXPECT_EQ(qvUtilChangeVrStackState(session.handle(), key_tcp_ip_state, false), 0);
    EXPECT_EQ(session.word(key_enabled_stacks), 0xAA000036);
    EXPECT_EQ(qvUtilChangeVrStackState(session.handle(), key_ipv6_state, false), -1);
}

} // namespace
} // namespace vireo
