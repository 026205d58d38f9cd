#pragma once

// A descriptor that is served through a dispatcher. Its owner hears once that it can be read or written, and hears of it again
// after having done so: who is not ready for more data simply does not read.

#include "buffers/zbuf.h"
#include "older_api/dispatcher.h"

namespace vireo {

class FileDescriptor;

// What the owner of descriptors derives from to hear of them.
class CallBack {
public:
    virtual ~CallBack() = default;
    virtual void call() {}
    virtual void callback(EventHandler*) { call(); }
    virtual void fd_ready(FileDescriptor*) {}
};

enum class eFdState { closed = 1, open };
enum class eReadState { idle = 1, waiting, ready };
enum class eWriteState { idle = 1, waiting, ready };

class FileDescriptor : public EventHandler {
public:
    explicit FileDescriptor(InitiationDispatcher& dispatcher, CallBack* callback = nullptr,
                            Application* application = nullptr)
        : EventHandler(application), dispatcher_(dispatcher), callback_(callback) {}
    ~FileDescriptor() override { FileDescriptor::close(); }

    // The descriptor, or -1 with `errno`; what was open before is closed. The flags are those of `open` (platform/io.h) and
    // say which events are waited for.
    virtual int open(const char* name, int flags);
    virtual int openbp(const char* name, int number, int flags); // the number takes the place of "%d"
    virtual int open(const Handle& handle, int flags);           // takes over an open one
    void takeOver(FileDescriptor& other);                        // the other one is closed then, and stays so
    void close() override;

    // As the calls of that name. Out of turn they fail with error_would_block.
    virtual int read(void* buffer, int length);
    virtual int read(ZbufId& chain); // of a printer channel: the next buffer chain and its length
    virtual int write(const void* data, int length);
    virtual int ioctl_(int request, intptr_t argument = 0);

    void checkReady(); // looks now, without waiting for the dispatcher

    bool operator==(eFdState state) const { return state_ == state; }
    bool operator==(eReadState state) const { return read_state_ == state; }
    bool operator==(eWriteState state) const { return write_state_ == state; }
    void changeState(eReadState state) { read_state_ = state; }
    void changeState(eWriteState state) { write_state_ = state; }
    void setCallBack(CallBack* callback) { callback_ = callback; }

    void handleEvent(eEventType type) override;
    Handle& getHandle() override { return handle_; }
    int wait(eEventType type) override;

protected:
    InitiationDispatcher& dispatcher_;
    CallBack* callback_;
    Handle handle_;
    int flags_ = 0;

private:
    eFdState state_ = eFdState::closed;
    eReadState read_state_ = eReadState::idle;
    eWriteState write_state_ = eWriteState::idle;
};

} // namespace vireo
