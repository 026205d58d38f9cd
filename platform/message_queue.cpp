#include "platform/message_queue.h"

#include "platform/errors.h"
#include "platform/semaphore.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <new>
#include <numeric>
#include <unordered_set>
#include <vector>

namespace vireo {

// All room is made at the start. The order of the messages is a ring of slot numbers, so that an urgent one can go in
// front; a slot keeps its bytes until the message is received.
//
// Between two kernel calls nobody else runs, interrupt handlers included. So the lists need no lock, and what waits for
// them looks again each time it is woken. Nobody touches the queue after its semaphores told of the end.
class MsgQ {
public:
    MsgQ(int most_messages, int largest_message);
    ~MsgQ();
    bool complete() const { return data_ && space_; }

    int Send(const void* buffer, int length, int ticks, int priority);
    int Recv(void* buffer, int length, int ticks);

    int messages() const { return used_; }
    int firstLength() const { return lengths_[order_[first_]]; }

private:
    size_t most_, largest_;
    std::unique_ptr<char[]> bytes_;
    std::vector<int> lengths_;
    std::vector<uint32_t> free_, order_;
    size_t first_ = 0;
    int used_ = 0;
    Semaphore *data_, *space_;

    bool put(const void* buffer, int length, int priority);
    int take(void* buffer, int length);
};

namespace {

std::unordered_set<MsgQ*> queues; // an old pointer is refused, not followed

// What is left of a time-out. The first wait gets all of it.
class Patience {
public:
    explicit Patience(int ticks) : ticks_(ticks), start_(tick64Get()) {}
    int left() const {
        if (ticks_ < 0) return wait_forever;
        const uint64_t passed = tick64Get() - start_;
        return passed >= static_cast<uint64_t>(ticks_) ? 0 : ticks_ - static_cast<int>(passed);
    }

private:
    int ticks_;
    uint64_t start_;
};

// Waits for a change. False when there is no use in looking again; `errno` says why.
bool waitFor(Semaphore* change, const Patience& patience) {
    const int left = patience.left();
    if (left == 0) return fail(error_time_out), false;
    const int result = semTake(change, left);
    if (result == error_semaphore_deleted) return fail(error_no_such_process), false;
    return result == 0;
}

} // namespace

MsgQ::MsgQ(int most_messages, int largest_message)
    : most_(static_cast<size_t>(most_messages)), largest_(static_cast<size_t>(largest_message)),
      bytes_(new char[std::max<size_t>(most_ * largest_, 1)]), lengths_(most_), free_(most_), order_(most_),
      data_(semBCreate(0, 0)), space_(semBCreate(0, 0)) {
    std::iota(free_.begin(), free_.end(), 0);
}

MsgQ::~MsgQ() {
    if (data_) semDelete(data_);
    if (space_) semDelete(space_);
}

bool MsgQ::put(const void* buffer, int length, int priority) {
    if (free_.empty()) return false;
    const uint32_t slot = free_.back();
    free_.pop_back();
    std::memcpy(&bytes_[slot * largest_], buffer, static_cast<size_t>(length));
    lengths_[slot] = length;
    if (priority == message_normal) {
        order_[(first_ + static_cast<size_t>(used_)) % most_] = slot;
    } else {
        first_ = (first_ + most_ - 1) % most_;
        order_[first_] = slot;
    }
    ++used_;
    return true;
}

int MsgQ::take(void* buffer, int length) {
    if (used_ == 0) return -1;
    const uint32_t slot = order_[first_];
    first_ = (first_ + 1) % most_;
    --used_;
    free_.push_back(slot);
    const int count = std::min(length, lengths_[slot]);
    std::memcpy(buffer, &bytes_[slot * largest_], static_cast<size_t>(count));
    return count;
}

int MsgQ::Send(const void* buffer, int length, int ticks, int priority) {
    TaskLock lock; // who gets the message may delete the queue: not before we are through
    length = std::min(length, static_cast<int>(largest_));
    const Patience patience(ticks);
    while (!put(buffer, length, priority))
        if (!waitFor(space_, patience)) return -1;
    semGive(data_);
    if (!free_.empty()) semGive(space_); // one wake-up may have stood for several free slots
    return length;
}

int MsgQ::Recv(void* buffer, int length, int ticks) {
    TaskLock lock;
    const Patience patience(ticks);
    int count;
    while ((count = take(buffer, length)) < 0)
        if (!waitFor(data_, patience)) return -1;
    semGive(space_);
    if (used_ > 0) semGive(data_);
    return count;
}

// ----------------------------------------------------------------------------------------------------------------

MsgQ* msgQCreate(int most_messages, int largest_message, int) {
    if (most_messages <= 0 || largest_message < 0) return fail(error_invalid), nullptr;
    try {
        auto queue = std::make_unique<MsgQ>(most_messages, largest_message);
        if (queue->complete()) return *queues.insert(queue.release()).first;
    } catch (const std::bad_alloc&) {
    }
    return fail(error_no_memory), nullptr;
}

int msgQDelete(MsgQ* queue) {
    if (!queue) return 0;
    if (queues.erase(queue) == 0) return fail(error_no_such_process);
    delete queue;
    return 0;
}

int msgQSend(MsgQ* queue, const void* buffer, int length, int ticks, int priority) {
    if (!queues.contains(queue)) return fail(error_no_such_process);
    if (length < 0) return fail(error_invalid);
    return queue->Send(buffer, length, ticks, priority);
}

int msgQReceive(MsgQ* queue, void* buffer, int length, int ticks) {
    if (!queues.contains(queue)) return fail(error_no_such_process);
    if (length < 0) return fail(error_invalid);
    return queue->Recv(buffer, length, ticks);
}

int msgQNumMsgs(MsgQ* queue) {
    return queues.contains(queue) ? queue->messages() : fail(error_no_such_process);
}

int msgQInfoGet(MsgQ* queue, MSG_Q_INFO* info) {
    if (!queues.contains(queue)) return fail(error_no_such_process);
    if (queue->messages() > 0 && info->messageLengthList) *info->messageLengthList = queue->firstLength();
    return 0;
}

} // namespace vireo
