#include "diagnostics/ping.h"

#include "datastore/dm.h"
#include "datastore/tm.h"
#include "diagnostics/ping_task.h"
#include "diagnostics/settings.h"
#include "platform/task.h"
#include "settings/diagnostics.h"
#include "settings/ipv6.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

constexpr int icmp_at = 14 + 20, data_size = 64;

// The card's side: one ping of a host that the test plays.
struct PingTest : testing::Test {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    ethernet::TestWire::Peer peer{wire};
    static inline PingResult result;
    static inline bool done;

    Bytes nextRequest() {
        done = false;
        taskSpawn(
            "ping", 100, 0, 0x4000, +[] {
                Waiter waiter;
                Ping ping({.ipv4 = peer_address});
                result = *ping.send(data_size, 100, waiter, [] { return false; });
                done = true;
            });
        Bytes frame;
        while (!(frame = peer.receive(100)).empty()) {
            constexpr int type_at = 12, arp_type = 0x0806;
            if (loadBig16(&frame[type_at]) == arp_type) {
                answerArp(frame);
                continue;
            }
            if (frame.size() > icmp_at && frame[23] == 1 && frame[icmp_at] == 8)
                return {frame.begin() + icmp_at, frame.end()};
        }
        return {};
    }
    void answerArp(const Bytes& asked) {
        const Bytes reply = Bytes{0, 1, 8, 0, 6, 4, 0, 2, 2, 0, 0, 0, 0, 9, 10, 1, 2, 9} +
                            Bytes(asked.begin() + 22, asked.begin() + 32) + Bytes(18);
        peer.send(ethernetFrame(0x0806, reply));
    }
    void answer(uint8_t type, Bytes message) {
        message[0] = type;
        message[2] = message[3] = 0;
        const uint16_t sum = internetSum(message);
        std::memcpy(&message[2], &sum, 2);
        peer.send(ethernetFrame(0x0800, ipv4Packet({.protocol = 1, .to = test_address}, message)));
    }
    void waitForEnd() {
        for (int tick = 0; tick < 1000 && !done; ++tick)
            taskDelay(1);
        ASSERT_TRUE(done);
    }
};

} // namespace

TEST_F(PingTest, TakesItsOwnAnswerOnly) {
    const Bytes request = nextRequest();
    ASSERT_EQ(request.size(), 8u + data_size);
    Bytes foreign = request;
    foreign[7] ^= 1; // another sequence number
    answer(0, foreign);
    foreign = request;
    foreign[5] ^= 1; // another program's
    answer(0, foreign);
    foreign = request;
    foreign.resize(request.size() + 10);
    answer(0, foreign);
    answer(0, {0, 0, 0, 0});
    taskDelay(20);
    EXPECT_FALSE(done);
    answer(0, request);
    waitForEnd();
    EXPECT_EQ(result.kind, PingResult::reply);
    EXPECT_EQ(result.from, "10.1.2.9");
    EXPECT_EQ(result.length, data_size);
    EXPECT_NEAR(result.time, 200, 30);
}

TEST_F(PingTest, TellsWhatElseCameBack) {
    Bytes request = nextRequest();
    Bytes unreachable(8 + 20);
    unreachable[8] = 0x45;
    unreachable.insert(unreachable.end(), request.begin(), request.begin() + 8);
    answer(3, unreachable);
    waitForEnd();
    EXPECT_EQ(result.kind, PingResult::other_type);
    EXPECT_EQ(result.type, 3);

    request = nextRequest();
    request.resize(20);
    answer(0, request);
    waitForEnd();
    EXPECT_EQ(result.kind, PingResult::too_short);

    nextRequest();
    waitForEnd();
    EXPECT_EQ(result.kind, PingResult::timed_out);
}

TEST(DiagnosticsSettings, RefuseWhatCannotBeDone) {
    nmInit();
    dmInit(0, dm_mode_no_writer);
    ASSERT_EQ(createDiagAppKeys(), 0);
    const struct {
        Key key;
        const char *value, *stored;
        bool accepted;
    } cases[] = {{key_ping_size, "2048", "2048", true},
                 {key_ping_size, "2049", "64", false},
                 {key_ping_uses_ipv6, "1", "1", true},
                 {key_ping_size, "1461", "64", false},
                 {key_ping_address, "255.255.255.255", "127.0.0.1", false},
                 {key_ping_address, "10.0.0.7", "10.0.0.7", true},
                 {key_ping_ipv6_address, "  fe80::1 ", "fe80::1", true},
                 {key_ping_ipv6_address, "::", "fe80::1", false},
                 {key_ping_ipv6_address, "fe80::g", "fe80::1", false},
                 {key_ping_count, "101", "4", false},
                 {key_diagnostics_tasks, "2", "2", true},
                 {key_diagnostics_tasks, "8", "10", true},
                 {key_diagnostics_tasks, "0", "0", true}};
    for (const auto& each : cases) {
        EXPECT_EQ(dmSetFromString(each.key, each.value) >= 0, each.accepted) << each.value;
        char text[64];
        dmGetToString(each.key, text, sizeof text);
        EXPECT_STREQ(text, each.stored) << each.value;
    }
    setPingTask(-2);
    EXPECT_GE(key_ping_received.set(99), 0);
    EXPECT_EQ(key_ping_received.get(), 0u) << "only a ping knows its results";
}

TEST(DiagnosticsSettings, APingByIpv6IsOneThatCanBe) {
    nmInit();
    dmInit(0, dm_mode_no_writer);
    TransactionManagerInit();
    ASSERT_EQ(createDiagAppKeys(), 0);
    key_ping_size.set(2000);
    ConfigSession session(source_snmp | session_read_write);
    EXPECT_EQ(session.set(key_ping_uses_ipv6, 1u), 0);
    EXPECT_EQ(session.word(key_ping_size), 64u) << "as people see it before they save";
    EXPECT_EQ(session.commit(), 0);
    EXPECT_EQ(key_ping_size.get(), 64u);

    key_ping_count.set(0);
    dmKeepUint32(loamKeyTcpConfigTCPIPv6State, 1);
    for (const bool has_ipv6 : {true, false}) {
        loamKeyTcpConfigTCPIPv6State.set(has_ipv6);
        diagAppStartPing();
        EXPECT_EQ(key_ping_uses_ipv6.get(), has_ipv6);
        diagAppStopPing();
    }
}

} // namespace vireo
