#pragma once

// Queues of messages with a fixed capacity and a largest length; longer messages are cut. Ticks as for semaphores;
// with 0, sending is allowed in interrupt handlers.

namespace vireo {

class MsgQ;

[[nodiscard]] MsgQ* msgQCreate(int most_messages, int largest_message, int options); // null without memory
int msgQDelete(MsgQ* queue); // calls that wait in it return -1

inline constexpr int message_normal = 0, message_urgent = 1; // an urgent one is received first

// The number of bytes queued, or -1 with `errno` error_time_out, or error_no_such_process when the queue is being deleted.
int msgQSend(MsgQ* queue, const void* buffer, int length, int ticks, int priority);
int msgQReceive(MsgQ* queue, void* buffer, int length, int ticks);

int msgQNumMsgs(MsgQ* queue);

struct MSG_Q_INFO {
    int* messageLengthList = nullptr; // gets the length of the first message
};
int msgQInfoGet(MsgQ* queue, MSG_Q_INFO* info);

} // namespace vireo
