#include "platform/pipe.h"

#include "platform/device.h"
#include "platform/errors.h"
#include "platform/io_table.h"
#include "platform/message_queue.h"

#include <cstring>
#include <deque>

namespace vireo {

namespace {

constexpr int error_wrong_direction = -1; // as `errno`
constexpr int no_wait_flag = 0x4000;

class PipeDrvDeviceContext final : public VxwDeviceContext {
public:
    PipeDrvDeviceContext(VxwDevice* device, int flags) : VxwDeviceContext(device), flags(flags) {}
    bool readable() const { return !(flags & open_write_only) || flags & open_read_write; }
    bool writable() const { return flags & (open_write_only | open_read_write); }
    int patience() const { return flags & no_wait_flag ? 0 : wait_forever; }
    int flags;
};

// Open descriptors whose tasks are in `select`, the longest waiting first.
using PipeQ = std::deque<PipeDrvDeviceContext*>;

void enqueue(PipeQ& queue, PipeDrvDeviceContext* context) {
    std::erase(queue, context);
    queue.push_back(context);
}

class PipeDrvDevice final : public VxwDevice {
public:
    PipeDrvDevice(const char* name, int messages, int largest_message)
        : VxwDevice(name), most_messages_(messages), largest_message_(largest_message),
          messages_(msgQCreate(messages, largest_message, 0)) {}
    ~PipeDrvDevice() override { msgQDelete(messages_); }
    bool complete() const { return messages_; }

    VxwDeviceContext* open(const char*, int flags, int) override {
        return new PipeDrvDeviceContext(this, flags);
    }

    int close(VxwDeviceContext* context) override {
        std::erase(readers_, context);
        std::erase(writers_, context);
        delete context;
        return 0;
    }

    // The pipe may be deleted while a task waits in these, and by whoever gets the message. So after a failure they touch
    // nothing, and after success nobody else runs before they are through.
    int read(VxwDeviceContext* context, void* buffer, int length) override {
        const auto* pipe_end = static_cast<PipeDrvDeviceContext*>(context);
        if (!pipe_end->readable()) return fail(error_wrong_direction);
        TaskLock lock;
        const int count = msgQReceive(messages_, buffer, length, pipe_end->patience());
        if (count >= 0 && hasRoom()) wakeNext(writers_, &VxwDevice::wakeupWriter);
        return count;
    }

    int write(VxwDeviceContext* context, const void* buffer, int length) override {
        const auto* pipe_end = static_cast<PipeDrvDeviceContext*>(context);
        if (!pipe_end->writable()) return fail(error_wrong_direction);
        TaskLock lock;
        const int count = msgQSend(messages_, buffer, length, pipe_end->patience(), message_normal);
        if (count >= 0 && hasMessage()) wakeNext(readers_, &VxwDevice::wakeupReader);
        return count;
    }

    int ioctl(VxwDeviceContext* context, int command, intptr_t argument) override;

private:
    int most_messages_, largest_message_;
    MsgQ* messages_;
    PipeQ readers_, writers_;

    bool hasMessage() const { return msgQNumMsgs(messages_) > 0; }
    bool hasRoom() const { return msgQNumMsgs(messages_) < most_messages_; }

    // Some may have gone without a word, as deleted tasks do.
    void wakeNext(PipeQ& queue, bool (VxwDevice::*wake)(VxwDeviceContext*)) {
        while (!queue.empty()) {
            PipeDrvDeviceContext* next = queue.front();
            queue.pop_front();
            if ((this->*wake)(next)) return;
        }
    }

    void select(PipeDrvDeviceContext* context, const SelectNode& node);
    void flush();
};

// Who selects a direction that the descriptor was not opened for is told at once, and gets the error from its call.
void PipeDrvDevice::select(PipeDrvDeviceContext* context, const SelectNode& node) {
    handleSelect(context, node);
    if (selWakeupType(node) == SelectType::read) {
        if (!context->readable() || hasMessage())
            wakeupReader(context);
        else
            enqueue(readers_, context);
    } else {
        if (!context->writable() || hasRoom())
            wakeupWriter(context);
        else
            enqueue(writers_, context);
    }
}

void PipeDrvDevice::flush() {
    char nothing;
    while (msgQReceive(messages_, &nothing, 0, 0) >= 0)
        ;
    wakeNext(writers_, &VxwDevice::wakeupWriter);
}

int PipeDrvDevice::ioctl(VxwDeviceContext* context, int command, intptr_t argument) {
    auto* pipe_end = static_cast<PipeDrvDeviceContext*>(context);
    auto* number = reinterpret_cast<int*>(argument);
    switch (command) {
    case fio_bytes_waiting: {
        *number = 0;
        MSG_Q_INFO info{.messageLengthList = number};
        msgQInfoGet(messages_, &info);
        break;
    }
    case fio_flush:
        flush();
        break;
    case fio_no_wait:
        pipe_end->flags = argument ? pipe_end->flags | no_wait_flag : pipe_end->flags & ~no_wait_flag;
        break;
    case fio_messages_waiting:
        *number = msgQNumMsgs(messages_);
        break;
    case fio_name:
        std::strcpy(reinterpret_cast<char*>(argument), name());
        break;
    case fio_select:
        select(pipe_end, *reinterpret_cast<const SelectNode*>(argument));
        break;
    case fio_unselect: {
        const SelectNode& node = *reinterpret_cast<const SelectNode*>(argument);
        handleUnselect(context, node);
        std::erase(selWakeupType(node) == SelectType::read ? readers_ : writers_, pipe_end);
        break;
    }
    default:
        break;
    }
    return 0;
}

} // namespace

int pipeDevCreate(const char* name, int messages, int largest_message) {
    if (findDeviceNamed(name)) return fail(error_exists);
    auto* pipe = new PipeDrvDevice(name, messages, largest_message);
    if (pipe->complete() && findDeviceNamed(pipe->name()) == pipe) return 0;
    delete pipe;
    return -1;
}

int pipeDevDelete(const char* name, bool) {
    auto* pipe = dynamic_cast<PipeDrvDevice*>(findDeviceNamed(name));
    if (!pipe) return fail(error_no_device);
    vxwIfaceCloseAll(pipe);
    delete pipe;
    return 0;
}

} // namespace vireo
