#include "startup/protocol_switches.h"

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "platform/alarm.h"
#include "platform/task.h"
#include "tests/support/platform/board_files.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr uint32_t mark = 0xAA000000, everything = mark | 0x3E;

struct ProtocolSwitchesTest : testing::Test {
    void SetUp() override {
        tmInit();
        nmInit();
        dmInit(1, dm_mode_no_writer);
        dmKeepUint32(key_shutdown_applications, 0);
        dmKeepUint32(key_applications_stopped, 0);
        createVrPersistObjects();
        createVrNetCfgObjects();
        configStart();
        changes = open(nm_device, open_read_only);
        seconds(1);
    }
    static void seconds(int count) { taskDelay(count * sysClkRateGet()); }
    static uint32_t value(Key key) { return dmGetUint32D(key, 99); }
    void follow(Key key) { nmAddFilter(changes, key); }

    const BoardFiles board;
    int changes = -1;
};

TEST_F(ProtocolSwitchesTest, Ipv6GoesWithTcpIp) {
    const struct {
        uint32_t before, asked, stored;
    } cases[] = {
        {everything, everything & ~stack_tcp_ip, everything & ~(stack_tcp_ip | stack_ipv6)},
        {mark, mark | stack_ipv6, mark | stack_ipv6 | stack_tcp_ip},
        {everything, 0xFFFFFFFF, everything},
    };
    for (const auto& item : cases) {
        dmSetUint32(key_enabled_stacks, item.before);
        dmSetUint32(key_enabled_stacks, item.asked);
        EXPECT_EQ(value(key_enabled_stacks), item.stored) << std::hex << item.asked;
    }
}

// The stack below stays until its users have acknowledged that they stopped, and a change in between has its turn after.
TEST_F(ProtocolSwitchesTest, AStackEndsAfterItsUsers) {
    follow(key_llc_state);
    dmSetUint32(key_enabled_stacks, everything & ~stack_llc);
    seconds(1);
    EXPECT_EQ(value(key_llc_state), 0);
    EXPECT_EQ(value(key_llc_protocol), 1) << "its user has not answered";

    dmSetUint32(key_enabled_stacks, everything);
    seconds(1);
    EXPECT_EQ(value(key_llc_state), 0) << "one change after the other";
    dmSetUint32(key_llc_acknowledgement, 1);
    seconds(1);
    EXPECT_EQ(value(key_llc_state), 1);
    EXPECT_EQ(value(key_llc_protocol), 1);
}

TEST_F(ProtocolSwitchesTest, AUserWhoNeverAnswersIsNotWaitedForForEver) {
    follow(key_ipx_stack_state);
    dmSetUint32(key_enabled_stacks, everything & ~stack_ipx);
    seconds(19);
    EXPECT_EQ(value(key_ipx_protocol), 1);
    seconds(2);
    EXPECT_EQ(value(key_ipx_protocol), 0);
}

} // namespace
} // namespace vireo
