#include "platform/semaphore.h"

#include "platform/errors.h"

#include <gtest/gtest.h>
#include <string>
#include <vector>

namespace vireo {
namespace {

constexpr int higher = 70;

std::string order;

// Takes the semaphore and notes the letter, or the digit of what went wrong.
void taker(Semaphore* semaphore, char letter) {
    const int result = semTake(semaphore, wait_forever);
    order += result == 0 ? letter : result == error_semaphore_deleted ? 'd' : 'e';
}

struct SemaphoreTest : testing::Test {
    void SetUp() override { order.clear(); }
};

TEST_F(SemaphoreTest, ABinaryOneStaysFullAndTimesOut) {
    Semaphore* semaphore = semBCreate(0, 0);
    EXPECT_EQ(semTake(semaphore, 0), -1);
    EXPECT_EQ(errno, error_time_out);
    const uint64_t start = tick64Get();
    EXPECT_EQ(semTake(semaphore, 50), -1);
    EXPECT_EQ(tick64Get() - start, 50u);
    semGive(semaphore);
    semGive(semaphore);
    EXPECT_EQ(semTake(semaphore, 0), 0);
    EXPECT_EQ(semTake(semaphore, 0), -1);
    semDelete(semaphore);
}

TEST_F(SemaphoreTest, ACountingOneLetsAsManyInAsWereGiven) {
    Semaphore* semaphore = semCCreate(0, 2);
    for (char letter : {'a', 'b', 'c', 'd'})
        taskSpawn("taker", higher, 0, 0, taker, semaphore, letter);
    EXPECT_EQ(order, "ab");
    taskLock();
    semGive(semaphore);
    semGive(semaphore);
    semGive(semaphore);
    taskUnlock();
    EXPECT_EQ(order, "abcd");
    EXPECT_EQ(semTake(semaphore, 0), 0);
    EXPECT_EQ(semTake(semaphore, 0), -1);
    semDelete(semaphore);
}

TEST_F(SemaphoreTest, AMutexKnowsItsHolder) {
    Semaphore* mutex = semMCreate(0);
    EXPECT_EQ(semTake(mutex, wait_forever), 0);
    EXPECT_EQ(semTake(mutex, wait_forever), 0);
    EXPECT_EQ(semHolder(mutex), taskIdSelf());
    taskSpawn(
        "stranger", higher, 0, 0,
        +[](Semaphore* mutex) {
            EXPECT_EQ(semGive(mutex), -1);
            EXPECT_EQ(errno, error_semaphore_invalid);
            taker(mutex, 's');
            semGive(mutex);
        },
        mutex);
    semGive(mutex);
    EXPECT_EQ(order, "");
    semGive(mutex);
    EXPECT_EQ(order, "s");
    EXPECT_EQ(semHolder(mutex), -1);
    semDelete(mutex);
}

TEST_F(SemaphoreTest, DeletionAndFlushLetAllGo) {
    Semaphore* semaphore = semBCreate(0, 0);
    for (char letter : {'a', 'b', 'c'})
        taskSpawn("taker", higher, 0, 0, taker, semaphore, letter);
    semFlush(semaphore);
    EXPECT_EQ(order, "abc");
    EXPECT_EQ(semTake(semaphore, 0), -1) << "nothing is left over";
    for (char letter : {'a', 'b', 'c'})
        taskSpawn("taker", higher, 0, 0, taker, semaphore, letter);
    semDelete(semaphore);
    EXPECT_EQ(order, "abcddd");
}

// The semaphore is given to a task that is deleted before it runs, or that ends with the mutex in its hands.
TEST_F(SemaphoreTest, NothingStaysLockedByADeletedTask) {
    for (Semaphore* semaphore : {semMCreate(0), semBCreate(0, 1)}) {
        semTake(semaphore, wait_forever);
        const TaskId next = taskSpawn("next", higher, 0, 0, taker, semaphore, 'n');
        taskLock();
        semGive(semaphore);
        EXPECT_EQ(semTake(semaphore, 0), -1) << "it belongs to the other already";
        taskSuspend(next);
        taskUnlock();
        taskDelete(next);
        EXPECT_EQ(semTake(semaphore, 0), 0);
        semGive(semaphore);
        semDelete(semaphore);
    }
    Semaphore* mutex = semMCreate(0);
    taskSpawn(
        "holder", higher, 0, 0,
        +[](Semaphore* mutex) {
            SemaphoreLock lock(mutex);
            exit(0);
        },
        mutex);
    EXPECT_EQ(semTake(mutex, 0), 0);
    semDelete(mutex);
    EXPECT_EQ(order, "");
}

TEST_F(SemaphoreTest, WrongOnesAreRefusedNotFollowed) {
    Semaphore* gone = semBCreate(0, 1);
    semDelete(gone);
    const auto nonsense = reinterpret_cast<Semaphore*>(0x1234567);
    for (Semaphore* wrong : {gone, nonsense}) {
        EXPECT_EQ(semTake(wrong, 0), -1);
        EXPECT_EQ(errno, error_semaphore_invalid);
        EXPECT_EQ(semGive(wrong), -1);
        EXPECT_EQ(semDelete(wrong), -1);
    }
    EXPECT_EQ(semTake(nullptr, 0), -1);
    EXPECT_EQ(semGive(nullptr), 0);
}

TEST_F(SemaphoreTest, RunOutAndComeBack) {
    std::vector<Semaphore*> all;
    while (Semaphore* semaphore = semBCreate(0, 0))
        all.push_back(semaphore);
    EXPECT_GT(all.size(), 2900u);
    semDelete(all.back());
    all.back() = semBCreate(0, 0);
    EXPECT_NE(all.back(), nullptr);
    EXPECT_EQ(semBCreate(0, 0), nullptr);
    for (Semaphore* each : all)
        semDelete(each);
}

} // namespace
} // namespace vireo
