#include "platform/message_queue.h"

#include "board/kernel/kernel.h"
#include "platform/errors.h"
#include "platform/semaphore.h"
#include "platform/task.h"

#include <chrono>
#include <gtest/gtest.h>
#include <string>
#include <thread>

namespace vireo {
namespace {

constexpr int higher = 70;

std::string receive(MsgQ* queue, int length = 100) {
    char buffer[100];
    const int count = msgQReceive(queue, buffer, length, 0);
    return count < 0 ? "-" : std::string(buffer, static_cast<size_t>(count));
}

TEST(MessageQueue, KeepsOrderCutsAndLetsUrgentOnesFirst) {
    MsgQ* queue = msgQCreate(3, 4, 0);
    EXPECT_EQ(msgQSend(queue, "one", 3, 0, message_normal), 3);
    EXPECT_EQ(msgQSend(queue, "second", 6, 0, message_normal), 4);
    EXPECT_EQ(msgQSend(queue, "now", 3, 0, message_urgent), 3);
    EXPECT_EQ(msgQSend(queue, "more", 4, 0, message_urgent), -1);
    EXPECT_EQ(errno, error_time_out);
    EXPECT_EQ(msgQNumMsgs(queue), 3);
    int length = 0;
    MSG_Q_INFO info{.messageLengthList = &length};
    msgQInfoGet(queue, &info);
    EXPECT_EQ(length, 3);
    EXPECT_EQ(receive(queue), "now");
    EXPECT_EQ(receive(queue, 2), "on");
    EXPECT_EQ(receive(queue), "seco");
    EXPECT_EQ(receive(queue), "-");
    msgQDelete(queue);
    EXPECT_EQ(msgQReceive(queue, &length, 4, 0), -1);
    EXPECT_EQ(errno, error_no_such_process);
}

TEST(MessageQueue, WaitsForRoomAndForMessagesAndForNoLongerThanAsked) {
    static int sum;
    MsgQ* queue = msgQCreate(2, sizeof(int), 0);
    for (int i = 0; i < 3; ++i)
        taskSpawn(
            "receiver", higher + i, 0, 0,
            +[](MsgQ* queue) {
                int number;
                while (msgQReceive(queue, &number, sizeof number, 100) > 0)
                    sum += number;
                EXPECT_EQ(errno, error_time_out);
            },
            queue);
    for (int i = 0; i < 3; ++i)
        taskSpawn(
            "sender", higher - 1 + 2 * i, 0, 0,
            +[](MsgQ* queue) {
                for (int number = 1; number <= 1000; ++number)
                    EXPECT_EQ(msgQSend(queue, &number, sizeof number, wait_forever, message_normal), 4);
            },
            queue);
    const uint64_t start = tick64Get();
    taskDelay(99);
    EXPECT_EQ(sum, 3 * 500'500);
    taskDelay(10);
    EXPECT_EQ(taskNameToId("receiver"), -1);
    EXPECT_EQ(tick64Get() - start, 109u);
    msgQDelete(queue);
}

TEST(MessageQueue, DeletionEndsTheCallsInItEvenWhenATaskWasDeletedInOne) {
    static int failures;
    MsgQ* queue = msgQCreate(1, 4, 0);
    const auto receiver = +[](MsgQ* queue) {
        int number;
        if (msgQReceive(queue, &number, sizeof number, wait_forever) == -1 && errno == error_no_such_process)
            ++failures;
    };
    const TaskId deleted = taskSpawn("deleted", higher, 0, 0, receiver, queue);
    taskSpawn("receiver", higher, 0, 0, receiver, queue);
    taskSpawn("receiver", higher, 0, 0, receiver, queue);
    taskDelete(deleted);
    msgQDelete(queue);
    EXPECT_EQ(failures, 2);
}

// A device's interrupt comes while everybody waits, one of them with the task lock on its stack.
TEST(MessageQueue, InterruptHandlersMaySend) {
    constexpr int vector = 5;
    static MsgQ* queue;
    static int received;
    static Semaphore* for_ever;
    received = 0;
    queue = msgQCreate(2, sizeof(int), 0);
    for_ever = semBCreate(0, 0);
    const auto handler = [](intptr_t value) {
        const int number = static_cast<int>(value);
        msgQSend(queue, &number, sizeof number, 0, message_normal);
    };
    ASSERT_EQ(intConnect(vector, handler, 7), 0);
    const TaskId receiver = taskSpawn("receiver", 70, 0, 0, [] {
        int number;
        while (msgQReceive(queue, &number, sizeof number, wait_forever) == sizeof number)
            received += number;
    });
    const TaskId locker = taskSpawn("locker", 70, 0, 0, [] {
        taskLock();
        semTake(for_ever, wait_forever);
    });
    for (int round = 1; round <= 3; ++round) {
        kernel::holdClock();
        std::thread device([] {
            std::this_thread::sleep_for(std::chrono::milliseconds(5)); // until the card idles
            kernel::raiseInterrupt(vector);
            kernel::releaseClock();
        });
        taskDelay(1);
        device.join();
        EXPECT_EQ(received, 7 * round);
    }
    EXPECT_EQ(taskUnlock(), -1) << "the handler left no lock behind";
    intDisconnect(vector);
    taskDelete(locker);
    taskDelete(receiver);
    msgQDelete(queue);
}

} // namespace
} // namespace vireo
