#include "net/system_manager.h"

#include "datastore/test_store.h"
#include "settings/system.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

constexpr Key number = 0x08770001;
constexpr Key ipsec = 0x104F0022, ipv4 = 0x10011040, ipv6 = 0x10501007;
constexpr uint32_t web = source_web | session_read_write;

struct Step {
    Key manager;
    SysMgrCommand command;
    uint32_t stored; // the configured number at that time
    bool open;       // the session
};
std::vector<Step> steps;
Key silent = 0;

// A configuration manager that carries out every command at once.
void manage(Key command_key) {
    const int changes = open(nm_device, open_read_only);
    nmAddFilter(changes, command_key);
    fd_set readable;
    FD_SET(changes, &readable);
    while (select(changes + 1, &readable, nullptr, nullptr, nullptr) > 0)
        for (Notification change; nmRead(changes, &change);) {
            SysMgrCommand command{};
            dmGetStruct(command_key, &command);
            steps.push_back(
                {command_key, command, dmGetUint32D(number, 0), tmConfiguratorId(command.session) != 0});
            if (command_key != silent) sysMgrAnswer(command_key, command);
        }
}

class SystemManager : public testing::Test {
protected:
    SystemManager() {
        start = std::make_unique<TestStart>(flash);
        TransactionManagerInit();
        for (const Key key : {number, key_shutdown_applications, key_applications_stopped, key_tcp_ip_state,
                              key_ipv6_state, key_driver_restarts, key_driver_unit})
            dmKeepUint32(key, 0);
        dmKeepString(key_driver_name, "rtl", 32);
        dmKeepStruct(key_mac_address, "\0\1\2\3\4\5", 6);
        sysMgrInit();
    }
    void begin(bool with_managers = true) {
        if (with_managers) {
            constexpr SysMgrCommand none{};
            for (const Key key : {ipsec, ipv4, ipv6}) {
                dmKeepStruct(key, &none, sizeof none);
                taskSpawn("manager", 70, 0, 0, manage, key);
            }
            taskDelay(1);
            sysMgrRegisterConfigManager(ipsec, manager_ipsec, "IpSec Manager");
            sysMgrRegisterConfigManager(ipv4, manager_ipv4, "tcpMgr");
            sysMgrRegisterConfigManager(ipv6, manager_ipv6, "ipv6Mgr");
        }
        sysMgrActv();
        taskDelay(1);
        steps.clear();
    }
    void expectSteps(std::initializer_list<std::pair<Key, uint32_t>> expected) {
        std::vector<std::pair<Key, uint32_t>> seen;
        for (const Step& step : steps)
            seen.push_back({step.manager, step.command.command});
        EXPECT_EQ(seen, (std::vector<std::pair<Key, uint32_t>>(expected)));
    }
    int commit(uint32_t value) {
        ConfigSession session(web);
        session.set(number, value);
        tmSetReConfig(session.handle(), 2, 4, 2);
        int result = 0;
        EXPECT_EQ(session.commit(&result), 0);
        return result;
    }

    TestFlash flash;
    std::unique_ptr<TestStart> start;
};

} // namespace

TEST_F(SystemManager, StopsChangesAndStartsForACommittedSession) {
    begin();
    {
        TaskLock before_they_run;
        EXPECT_EQ(commit(5), tm_reconfiguring);
        EXPECT_EQ(ConfigSession(web).error(), tm_busy);
    }
    taskDelay(10);
    expectSteps({{ipv6, 10},
                 {ipv4, 10},
                 {ipsec, 10},
                 {ipv6, 20},
                 {ipv4, 20},
                 {ipsec, 20},
                 {ipsec, 30},
                 {ipv4, 30},
                 {ipv6, 30}});
    for (const Step& step : steps) {
        const bool starts = step.command.command == manager_start;
        EXPECT_EQ(step.command.reason, 4u);
        EXPECT_EQ(step.command.flags, 2u);
        EXPECT_EQ(step.open, !starts);
        EXPECT_EQ(step.stored, starts ? 5u : 0u);
    }
    EXPECT_TRUE(ConfigSession(web));
}

TEST_F(SystemManager, ASessionCommittedBeforeItListensIsNotLost) {
    EXPECT_EQ(commit(5), tm_reconfiguring);
    begin(false);
    EXPECT_EQ(dmGetUint32D(number, 0), 5u);
    EXPECT_TRUE(ConfigSession(web));
}

TEST_F(SystemManager, ASilentManagerIsPassedOver) {
    begin();
    silent = ipv4;
    EXPECT_EQ(commit(5), tm_reconfiguring);
    taskDelay(59 * 100);
    EXPECT_EQ(steps.size(), 2u);
    taskDelay(2 * 100);
    EXPECT_EQ(steps.size(), 5u);
    sysMgrAnswer(ipv4, {manager_stop}); // too late: must not count for the change that it is asked for now
    taskDelay(100);
    EXPECT_EQ(steps.size(), 5u);
    sysMgrAnswer(ipv4, {manager_change});
    taskDelay(100);
    EXPECT_EQ(steps.size(), 8u);
    silent = 0;
    taskDelay(60 * 100);
    EXPECT_EQ(steps.size(), 9u);
    EXPECT_TRUE(ConfigSession(web));
}

TEST_F(SystemManager, RequestsWaitForEachOther) {
    begin();
    silent = ipv6;
    dmSetUint32(key_shutdown_applications, 1);
    for (int i = 0; i < 6; ++i)
        dmSetUint32(key_tcp_ip_state, i + 1);
    taskDelay(10);
    EXPECT_EQ(steps.size(), 1u);
    silent = 0;
    sysMgrAnswer(ipv6, {manager_stop});
    taskDelay(10);
    EXPECT_EQ(dmGetUint32D(key_applications_stopped, 9), 1u);
    ASSERT_EQ(steps.size(), 7u * 9);
    EXPECT_EQ(steps[9].command.reason, uint32_t(reason_protocol));
    EXPECT_EQ(steps[9].command.flags, protocol_ipv4);
}

TEST_F(SystemManager, OnlyTheRestartAfterAnAddressChangeStartsServices) {
    static std::string controls;
    controls.clear();
    sysMgrSetInterfaceControl(
        [](const char* name, uint32_t value) { controls += name + std::to_string(value) + " "; });
    begin();
    dmIncrement(key_driver_restarts, 1);
    taskDelay(10);
    EXPECT_EQ(steps.size(), 0u);
    dmSetStruct(key_mac_address, "\2\1\2\3\4\5", 6);
    taskDelay(sysClkRateGet() / 2);
    EXPECT_EQ(steps.size(), 0u) << "whoever has set it gets an answer first";
    taskDelay(sysClkRateGet());
    expectSteps({{ipv6, 10}, {ipv4, 10}, {ipsec, 10}, {ipv6, 20}, {ipv4, 20}, {ipsec, 20}});
    EXPECT_EQ(controls, "rtl00 ");
    steps.clear();
    dmIncrement(key_driver_restarts, 1);
    dmIncrement(key_driver_restarts, 1);
    taskDelay(10);
    expectSteps({{ipsec, 30}, {ipv4, 30}, {ipv6, 30}});
    EXPECT_EQ(controls, "rtl00 rtl01 ");
}

TEST_F(SystemManager, WithoutManagersAShutdownIsDoneAtOnce) {
    begin(false);
    dmSetUint32(key_shutdown_applications, 1);
    taskDelay(1);
    EXPECT_EQ(dmGetUint32D(key_applications_stopped, 9), 1u);
}

TEST_F(SystemManager, TakesFourManagersOfFiveTypes) {
    EXPECT_EQ(sysMgrRegisterConfigManager(ipv4, 6, ""), int(0x80000000));
    Key answer_key = 0;
    for (int i = 0; i < 4; ++i)
        EXPECT_EQ(sysMgrRegisterConfigManager(ipv4, 5, "", &answer_key), 0);
    EXPECT_EQ(answer_key, gSysMgrHandshakeReply);
    EXPECT_EQ(sysMgrRegisterConfigManager(ipv4, 5, ""), int(0x80000000));
}

} // namespace vireo
