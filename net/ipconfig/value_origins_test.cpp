#include "net/ipconfig/value_origins.h"

#include "datastore/nm.h"
#include "platform/alarm.h"
#include "platform/task.h"
#include "settings/card.h"
#include "settings/printing.h"
#include "tests/support/network/ip_manager.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr uint32_t first = ipv4(10, 1, 2, 3), second = ipv4(10, 1, 2, 4), server = ipv4(10, 1, 2, 9);
AnyAddress stack;

struct ValueOriginsTest : testing::Test {
    void SetUp() override {
        bindIpStack(&stack);
        tmInit();
        nmInit();
        dmInit(1, dm_mode_no_writer);
        TransactionManagerInit();
        ASSERT_EQ(prepareIpManager("fp", false), 0);
        ASSERT_EQ(startValueOrigins(), 0);
        dmKeepUint32(cKeyVrPartitionType, partition_reduced);
        ASSERT_EQ(startIpManager(), 0);
        taskDelay(10 * sysClkRateGet());
    }
    template<typename Value>
    static int set(uint32_t source, Key key, Value value) {
        ConfigSession session(source | session_read_write);
        if (!session || session.set(key, value) != 0 || session.commit() != 0) return session.error();
        taskDelay(10 * sysClkRateGet());
        return 0;
    }
};

// The values that a server gave go with its address; what a person has set stays, whoever gives the next one.
TEST_F(ValueOriginsTest, DecideWhoMayChangeAValueAndWhatANewAddressTakesAway) {
    ASSERT_EQ(stack.address, ipv4(192, 0, 0, 192));
    ASSERT_EQ(set(source_front_panel, key_dns_cache_ttl, 30u), 0);
    ASSERT_EQ(set(source_dhcp, key_ip_address, first), 0);
    EXPECT_EQ(key_dns_cache_ttl.get(), 30u);

    ASSERT_EQ(set(source_dhcp, key_tftp_server, server), 0);
    EXPECT_EQ(set(source_front_panel, key_tftp_server, second), tm_precedence);
    EXPECT_EQ(set(source_front_panel, key_dns_cache_ttl, 40u), 0);

    ASSERT_EQ(set(source_dhcp, key_ip_address, second), 0);
    EXPECT_EQ(storedAddress(key_tftp_server), 0u);
    EXPECT_EQ(key_dns_cache_ttl.get(), 40u);

    ASSERT_EQ(set(source_front_panel, key_ip_address, first), 0) << "an address has no owner";
    EXPECT_EQ(stack.address, first);
    EXPECT_EQ(set(source_front_panel, key_tftp_server, server), 0);
}

TEST_F(ValueOriginsTest, ARuleSaysWhoMayNameADeviceThatDhcpConfigures) {
    constexpr uint32_t person = source_front_panel;
    constexpr int taken = 0, without_effect = 1;
    const struct {
        uint32_t rule;
        Key name;
        uint32_t before, now; // who sets it
        int result;
    } cases[] = {
        {0, key_host_name, source_dhcp, person, taken},
        {0, key_domain_name, source_dhcp, person, tm_precedence},
        {1, key_host_name, source_dhcp, person, tm_precedence},
        {1, key_host_name, person, source_dhcp, taken},
        {2, key_host_name, person, source_dhcp, without_effect},
        {2, key_domain_name, source_dhcp, source_dhcp, taken},
        {3, key_domain_name, source_dhcp, source_dhcp, without_effect},
        {3, key_host_name, source_dhcp, person, taken},
    };
    for (const auto& each : cases) {
        key_method.set(method_manual);
        ASSERT_EQ(set(each.before, each.name, "before"), 0);
        key_method.set(method_dhcp);
        key_name_rule.set(each.rule);
        EXPECT_EQ(set(each.now, each.name, "now"), each.result) << "case " << &each - cases;
        EXPECT_EQ(dmGetText(each.name), each.result == taken ? "now" : "before");
    }
}

} // namespace
} // namespace vireo
