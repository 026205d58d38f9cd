#include "platform/task.h"

#include "platform/errors.h"
#include "platform/semaphore.h"

#include <gtest/gtest.h>
#include <string>

namespace vireo {
namespace {

constexpr int higher = 70, lower = 250; // than the test's own priority

std::string order;
void note(char letter) {
    order += letter;
}

struct TaskTest : testing::Test {
    void SetUp() override { order.clear(); }
};

TEST_F(TaskTest, StartsWithItsArgumentsAndLeavesTheTableWhenItReturns) {
    const TaskId first = taskSpawn(nullptr, lower, 0, 0, note, 'a');
    const TaskId second = taskSpawn(nullptr, higher, 0, 0, note, 'b');
    EXPECT_EQ(order, "b") << "a higher task runs at once";
    EXPECT_EQ(taskIdVerify(second), -1);
    EXPECT_STREQ(taskName(first), "task0");
    EXPECT_EQ(taskNameToId("task0"), first);
    EXPECT_EQ(taskNameToId("task1"), -1);
    taskDelay(1);
    EXPECT_EQ(order, "ba");
    EXPECT_EQ(taskIdVerify(first), -1);
    EXPECT_EQ(taskName(first), nullptr);
    EXPECT_EQ(taskDelete(first), -1);
}

TEST_F(TaskTest, TheTaskLockNestsAndIsLetGoWhileItsHolderWaits) {
    taskLock();
    taskLock();
    taskSpawn("other", higher, 0, 0, note, 'o');
    taskUnlock();
    EXPECT_EQ(order, "");
    taskDelay(1);
    EXPECT_EQ(order, "o");
    taskSpawn("other", higher, 0, 0, note, 'p');
    EXPECT_EQ(order, "o") << "the delay took the lock again";
    EXPECT_EQ(taskReleaseLock(), 1);
    EXPECT_EQ(order, "op");
    taskRelock();
    EXPECT_EQ(taskUnlock(), 0);
    EXPECT_EQ(taskUnlock(), -1);
}

TEST_F(TaskTest, DeletionWaitsForTheEndOfASafeStretch) {
    static Semaphore* leave = semBCreate(0, 0);
    static TaskId safe;
    safe = taskSpawn("safe", higher, 0, 0, [] {
        taskSafe();
        semTake(leave, wait_forever);
        note('s');
        taskUnsafe();
        note('!');
    });
    taskSpawn("deleter", higher, 0, 0, [] {
        EXPECT_EQ(taskDelete(safe), 0);
        note('d');
    });
    EXPECT_EQ(taskIdVerify(safe), 0);
    semGive(leave);
    EXPECT_EQ(order, "sd");
    EXPECT_EQ(taskIdVerify(safe), -1);
}

TEST_F(TaskTest, HooksRunInOrderAndTheOtherWayRoundAtTheEnd) {
    static TaskId seen;
    const TaskHook hooks[] = {[](TaskId id) { seen = id, note('1'); }, [](TaskId) { note('2'); }};
    for (TaskHook hook : hooks) {
        taskCreateHookAdd(hook);
        taskDeleteHookAdd(hook);
    }
    const TaskId id = taskSpawn("hooked", higher, 0, 0, note, 't');
    EXPECT_EQ(order, "12t21");
    EXPECT_EQ(seen, id);
    for (TaskHook hook : hooks) {
        EXPECT_EQ(taskCreateHookDelete(hook), 0);
        EXPECT_EQ(taskDeleteHookDelete(hook), 0);
    }
    EXPECT_EQ(taskDeleteHookDelete(hooks[0]), -1);
}

TEST_F(TaskTest, ManyCanEndAtOnceAndTheirPlacesAreUsedAgain) {
    for (int round = 0; round < 20; ++round) {
        int spawned = 0;
        taskLock(); // none ends before all are there
        while (taskSpawn("one of many", higher, 0, 0, [] { taskDelay(1); }) != -1)
            ++spawned;
        taskUnlock();
        EXPECT_GT(spawned, 300);
        taskDelay(20);
        EXPECT_EQ(taskNameToId("one of many"), -1);
    }
}

TEST_F(TaskTest, EachHasAnErrnoAndStandardDescriptorsOfItsOwn) {
    errno = 7;
    static Semaphore* done = semBCreate(0, 0);
    const TaskId other = taskSpawn("other", higher, 0, 0, [] {
        errno = 8;
        semTake(done, wait_forever);
        note(errno == 9 && ioTaskStdGet(0, 1) == 5 ? 'y' : 'n');
    });
    EXPECT_EQ(errno, 7);
    EXPECT_EQ(errnoOfTaskGet(other), 8);
    errnoOfTaskSet(other, 9);
    EXPECT_EQ(ioTaskStdSet(other, 1, 5), 0);
    EXPECT_EQ(ioTaskStdSet(other, 3, 5), -1);
    EXPECT_EQ(errno, error_bad_descriptor);
    semGive(done);
    EXPECT_EQ(order, "y");
    EXPECT_EQ(ioTaskStdGet(0, 1), 1);
}

} // namespace
} // namespace vireo
