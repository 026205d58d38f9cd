// Waiting as services do it: timers, queues and semaphores of the platform API, and handles that gather them.

#include "older_api/qv_os.h"
#include "platform/alarm.h"
#include "platform/errors.h"
#include "platform/pipe.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr int higher = 70, lower = 250; // than the test's own priority

struct QvTest : testing::Test {
    static void SetUpTestSuite() { tmInit(); }
};

TEST_F(QvTest, AHandleWaitsForItsTimersAndForgetsThoseThatAreGone) {
    qvHandle handle;
    vireo_resource_t *sooner, *later;
    qvHandleCreate(&handle);
    ASSERT_EQ(qvTimerOpen(&sooner), qv_ok);
    ASSERT_EQ(qvTimerOpen(&later), qv_ok);
    for (vireo_resource_t* timer : {sooner, later})
        EXPECT_EQ(qvHandleAddResourceMode(handle, timer, qv_read), qv_ok);
    const qvTimeout_t second_and_a_half{1, 500'000}, three{3, 0}, nothing{0, 0}, five{5, 0};
    const uint64_t start = tick64Get();
    qvTimerSet(sooner, &second_and_a_half);
    qvTimerSet(later, &three);
    EXPECT_EQ(qvBlock(handle, &nothing), qv_timed_out);

    EXPECT_EQ(qvBlock(handle, nullptr), qv_ok);
    EXPECT_EQ(tick64Get() - start, 150u);
    EXPECT_EQ(qvHandleQueryResource(handle, sooner, qv_read), 1u);
    EXPECT_EQ(qvHandleQueryResource(handle, sooner, qv_read | qv_write), 0u);
    EXPECT_EQ(qvHandleQueryResource(handle, later, qv_read), 0u);
    EXPECT_EQ(qvTimerClear(sooner), qv_ok);

    qvTimerCancel(later);
    EXPECT_EQ(qvBlock(handle, &five), qv_timed_out) << "one message for each expiry, none after a cancel";

    const int descriptor = sooner->fd;
    EXPECT_EQ(qvTimerClose(&sooner), qv_ok);
    EXPECT_FALSE(FD_ISSET(descriptor, &handle->readSet));
    EXPECT_EQ(qvHandleDestroy(&handle), qv_ok);
    EXPECT_EQ(qvTimerClose(&later), qv_ok) << "after its handle";
    EXPECT_EQ(qvTimerClose(&later), qv_bad_resource);
}

// A lease of years is longer than a timer can wait: it must not come back at once.
TEST_F(QvTest, TimesThatAreTooLongBecomeTheLongest) {
    for (const uint32_t seconds : {42'949'673u, 94'608'000u, UINT32_MAX}) {
        const qvTimeout_t time_out{seconds, 0};
        EXPECT_EQ(vireoConvertTimeoutToTicks(&time_out), longest_wait) << seconds;
    }
    Alarm* alarm = tmAlarmCreate();
    pipeDevCreate("/pipe/years", 1, 8);
    const int pipe = open("/pipe/years", open_read_write);
    EXPECT_EQ(tmAlarmSet(alarm, 94'608'000, pipe, 0, 0), 0);
    taskDelay(ticksIn(24 * 60 * 60));
    EXPECT_EQ(tmAlarmStatus(alarm), alarm_armed);
    tmAlarmDelete(alarm);
    close(pipe);
    pipeDevDelete("/pipe/years", true);
}

TEST_F(QvTest, AlarmsKeepTheirStateAndDeliverTwoWords) {
    pipeDevCreate("/pipe/alarms", 1, 8);
    const int pipe = open("/pipe/alarms", open_read_write);
    Alarm* alarm = tmAlarmCreate();
    EXPECT_EQ(tmAlarmStatus(alarm), alarm_created);
    EXPECT_EQ(tmAlarmSetTicks(alarm, -1, pipe, 1, 2), -1);
    EXPECT_EQ(tmAlarmStatus(alarm), alarm_created);
    EXPECT_EQ(tmAlarmSet(alarm, 0, pipe, 1, 2), 0) << "one tick";
    EXPECT_EQ(tmAlarmStatus(alarm), alarm_armed);
    taskDelay(2);
    EXPECT_EQ(tmAlarmStatus(alarm), alarm_expired);
    uint32_t words[2] = {};
    EXPECT_EQ(read(pipe, words, sizeof words), 8);
    EXPECT_EQ(words[0], 1u);
    EXPECT_EQ(words[1], 2u);
    tmAlarmSet(alarm, 1, pipe, 1, 2);
    EXPECT_EQ(tmAlarmCancel(alarm), 0);
    EXPECT_EQ(tmAlarmStatus(alarm), alarm_cancelled);
    taskDelay(ticksIn(2));
    EXPECT_EQ(read(pipe, words, sizeof words), -1);
    tmAlarmDelete(alarm);
    EXPECT_EQ(tmAlarmStatus(nullptr), alarm_invalid);
    close(pipe);
    pipeDevDelete("/pipe/alarms", true);
}

TEST_F(QvTest, FailuresHaveTheirOwnAnswerInBothFamilies) {
    constexpr timeval no_time{0, 0};
    constexpr qvTimeout_t nothing{0, 0}, second{1, 0};
    char byte = 0;
    int received = 0;
    MsgQ* queue;
    ASSERT_EQ(qvOSMsgQCreate(&queue, 1, 1), qv_ok);
    EXPECT_EQ(qvOSMsgQTimedReceive(queue, &byte, 1, &received, &second), qv_timed_out);
    EXPECT_EQ(qvOSMsgQSend(queue, &byte, 1), qv_ok);
    EXPECT_EQ(qvOSMsgQTimedSend(queue, &byte, 1, &nothing), qv_timed_out);
    EXPECT_EQ(qvNgOSMsgQTimedSend(queue, &byte, 1, &no_time), -1);
    EXPECT_EQ(errno, 60);
    EXPECT_EQ(qvOSMsgQDestroy(queue), qv_ok);
    EXPECT_EQ(qvOSMsgQDestroy(queue), qv_invalid_queue);
    EXPECT_EQ(qvOSMsgQDestroy(nullptr), qv_invalid_queue);
    EXPECT_EQ(qvNgOSMsgQDestroy(queue), -1);
    EXPECT_EQ(errno, 9);

    Semaphore* semaphore;
    EXPECT_EQ(qvOSSemCreate(&semaphore, 3, 0), qv_failed);
    ASSERT_EQ(qvOSSemCreate(&semaphore, qv_counting, 0), qv_ok);
    EXPECT_EQ(qvOSSemTryWait(semaphore), qv_would_block);
    EXPECT_EQ(qvOSSemTimedWait(semaphore, &nothing), qv_timed_out);
    static Semaphore* waited_for;
    static QvResult result;
    waited_for = semaphore;
    taskSpawn("waiter", higher, 0, 0, [] {
        errno = error_time_out; // of something before
        const qvTimeout_t minute{60, 0};
        result = qvOSSemTimedWait(waited_for, &minute);
    });
    EXPECT_EQ(qvOSSemDestroy(semaphore), qv_ok);
    taskDelay(1);
    EXPECT_EQ(result, qv_failed) << "deleted, not timed out";

    Semaphore* mutex;
    static Semaphore* held;
    ASSERT_EQ(qvOSThreadMutexCreate(&mutex), qv_ok);
    held = mutex;
    taskSpawn("holder", higher, 0, 0, [] {
        qvOSThreadMutexLock(&held);
        taskDelay(10);
        qvOSThreadMutexUnlock(&held);
    });
    EXPECT_EQ(qvOSThreadMutexTryLock(&mutex), qv_held_elsewhere);
    EXPECT_EQ(qvNgOSThreadMutexTryLock(&mutex), -1);
    EXPECT_EQ(errno, 16);
    EXPECT_EQ(qvOSThreadMutexUnlock(&mutex), qv_failed);
    EXPECT_EQ(qvOSThreadMutexLock(&mutex), qv_ok);
    qvOSThreadMutexUnlock(&mutex);
    qvOSThreadMutexDestroy(&mutex);
    EXPECT_EQ(qvSelect(2049, nullptr, nullptr, nullptr, nullptr), -1);
    EXPECT_EQ(errno, 22);
}

TEST_F(QvTest, TimersByDescriptor) {
    const int timer = qvNgTimerOpen();
    ASSERT_GT(timer, 0);
    const timeval second{1, 0}, three{3, 0};
    fd_set set;
    FD_SET(timer, &set);
    EXPECT_EQ(qvNgTimerSet(timer, &second), 0);
    EXPECT_EQ(qvSelect(timer + 1, &set, nullptr, nullptr, &three), 1);
    EXPECT_EQ(qvNgTimerClear(timer), 0);
    EXPECT_EQ(qvNgTimerSet(timer, nullptr), -1);
    EXPECT_EQ(errno, 22);
    EXPECT_EQ(qvNgTimerClose(timer), 0);
    EXPECT_EQ(qvNgTimerClear(timer), -1);
    EXPECT_EQ(errno, 9);
}

} // namespace
} // namespace vireo
