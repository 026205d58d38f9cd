#include "service/shutdown.h"

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "platform/task.h"
#include "settings/system.h"
#include "tests/support/platform/board_files.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

struct ShutdownTest : testing::Test {
    void SetUp() override {
        nmInit();
        dmInit(1, dm_mode_no_writer);
        shutdownInit(false);
    }
    static void seconds(int count) { taskDelay(ticksIn(count)); }
    static uint32_t value(Key key) { return dmGetUint32D(key, 99); }

    // A service that needs some time to stop.
    static void stopAfter(int seconds) {
        taskSpawn("service", 70, 0, 0, [=] {
            const int requests = open(nm_device, open_read_only);
            nmAddFilter(requests, key_shutdown_applications);
            fd_set ready;
            FD_SET(requests, &ready);
            select(requests + 1, &ready, nullptr, nullptr, nullptr);
            taskDelay(ticksIn(seconds));
            dmIncrement(key_applications_stopped, 1);
        });
    }

    const BoardFiles board;
};

TEST_F(ShutdownTest, WaitsForEveryApplicationButNotForEver) {
    const uint64_t start = tick64Get();
    stopAfter(3);
    stopAfter(7);
    shutdownApps();
    EXPECT_EQ(tick64Get() - start, 700u);
    shutdownApps(); // again, with nobody left to tell
    EXPECT_EQ(tick64Get() - start, 700u);

    dmSetUint32(key_shutdown_applications, 0);
    stopAfter(1000);
    shutdownApps();
    EXPECT_EQ(tick64Get() - start, 700u + 2500u);
}

int calls[2];
void count(intptr_t which, intptr_t, intptr_t, intptr_t) {
    ++calls[which];
}
void countOnce(intptr_t which, intptr_t, intptr_t, intptr_t) {
    ++calls[which];
    EXPECT_EQ(bgPollDeletePoll(countOnce, which), 0);
}

TEST_F(ShutdownTest, ThePollerRunsTwiceASecondUntilTheServicesStop) {
    bgPollInit();
    bgPollNmOpen();
    bgPollCreatePoll(count, 0);
    bgPollCreatePoll(countOnce, 1);
    errno = 0;
    EXPECT_EQ(bgPollDeletePoll(count, 0, 5), -1) << "not with these arguments";
    EXPECT_EQ(errno, -1);
    seconds(10);
    EXPECT_NEAR(calls[0], 20, 1);
    EXPECT_EQ(calls[1], 1);

    dmSetUint32(key_shutdown_services, 2);
    dmSetUint32(key_shutdown_services, 0);
    seconds(1);
    EXPECT_EQ(value(key_services_stopped), 0);
    EXPECT_FALSE(isShuttingDown());
    dmSetUint32(key_shutdown_services, 1);
    seconds(2);
    EXPECT_EQ(value(key_services_stopped), 1);
    EXPECT_TRUE(isShuttingDown());
    const int before = calls[0];
    seconds(2);
    EXPECT_EQ(calls[0], before);
}

} // namespace
} // namespace vireo
