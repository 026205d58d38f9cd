#include "older_api/file_descriptor.h"

#include "platform/errors.h"
#include "platform/io.h"
#include "printerlink/hlio_control.h"

#include <string>
#include <utility>

namespace vireo {

// ------------------------------------------------------------------------------------------------------ opening, closing

int FileDescriptor::open(const char* name, int flags) {
    const int descriptor = vireo::open(name, flags);
    return descriptor < 0 ? -1 : open(Handle(descriptor), flags);
}

int FileDescriptor::openbp(const char* name, int number, int flags) {
    std::string path = name;
    if (const size_t place = path.find("%d"); place != path.npos)
        path.replace(place, 2, std::to_string(number));
    return open(path.c_str(), flags);
}

int FileDescriptor::open(const Handle& handle, int flags) {
    close();
    handle_ = handle;
    flags_ = flags;
    state_ = eFdState::open;
    const bool both = flags & open_read_write, writes = flags & open_write_only;
    if (both || !writes) {
        read_state_ = eReadState::waiting;
        dispatcher_.registerHandler(this, eEventType::read);
    }
    if (both || writes) {
        write_state_ = eWriteState::waiting;
        dispatcher_.registerHandler(this, eEventType::write);
    }
    return handle_.descriptor;
}

void FileDescriptor::takeOver(FileDescriptor& other) {
    if (this == &other) return;
    const Handle handle = std::exchange(other.handle_, Handle(0));
    other.close();
    open(handle, other.flags_);
}

void FileDescriptor::close() {
    unregister(eEventType::read);
    unregister(eEventType::write);
    if (handle_.descriptor > 0) vireo::close(handle_.descriptor);
    handle_ = Handle(0);
    state_ = eFdState::closed;
    read_state_ = eReadState::idle;
    write_state_ = eWriteState::idle;
}

// ----------------------------------------------------------------------------------------------------------------- data

int FileDescriptor::read(void* buffer, int length) {
    if (read_state_ != eReadState::ready) return fail(error_would_block);
    read_state_ = eReadState::waiting;
    return vireo::read(handle_.descriptor, buffer, length);
}

int FileDescriptor::read(ZbufId& chain) {
    if (read_state_ != eReadState::ready) return fail(error_would_block);
    read_state_ = eReadState::waiting;
    int length = -1;
    chain = static_cast<ZbufId>(vireo::ioctl(handle_.descriptor, hlio_read_chain, &length));
    return length;
}

int FileDescriptor::write(const void* data, int length) {
    if (write_state_ != eWriteState::ready) return fail(error_would_block);
    write_state_ = eWriteState::waiting;
    return vireo::write(handle_.descriptor, data, length);
}

int FileDescriptor::ioctl_(int request, intptr_t argument) {
    return vireo::ioctl(handle_.descriptor, request, argument);
}

// --------------------------------------------------------------------------------------------------------------- events

int FileDescriptor::wait(eEventType type) {
    switch (type) {
    case eEventType::read:
        return read_state_ == eReadState::waiting ? cWaitForever : cDontWait;
    case eEventType::write:
        return write_state_ == eWriteState::waiting ? cWaitForever : cDontWait;
    default:
        return 0;
    }
}

void FileDescriptor::handleEvent(eEventType type) {
    if (type == eEventType::read) read_state_ = eReadState::ready;
    if (type == eEventType::write) write_state_ = eWriteState::ready;
    if (callback_) callback_->fd_ready(this);
}

void FileDescriptor::checkReady() {
    fd_set read, write;
    if (wait(eEventType::read) != cDontWait) FD_SET(handle_.descriptor, &read);
    if (wait(eEventType::write) != cDontWait) FD_SET(handle_.descriptor, &write);
    const timeval now{0, 0};
    if (select(handle_.descriptor + 1, &read, &write, nullptr, &now) <= 0) return;
    if (FD_ISSET(handle_.descriptor, &read)) read_state_ = eReadState::ready;
    if (FD_ISSET(handle_.descriptor, &write)) write_state_ = eWriteState::ready;
}

} // namespace vireo
