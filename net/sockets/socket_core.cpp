#include "net/sockets/socket_core.h"

#include "net/sockets/socket_wait.h"
#include "platform/errors.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <utility>

namespace vireo {
namespace {

using namespace socket_option;

constexpr int flag_options = reuse_address | keep_alive | dont_route | broadcast | reuse_port;
constexpr int largest_buffer = 1024 * 1024;

int ticksOf(const timeval& time) {
    if (time.tv_sec == 0 && time.tv_usec == 0) return kernel::forever;
    const int64_t ticks =
        time.tv_sec * kernel::ticks_per_second + time.tv_usec / (1'000'000 / kernel::ticks_per_second);
    return int(std::clamp<int64_t>(ticks, 1, INT32_MAX));
}
timeval timeOf(int ticks) {
    if (ticks == kernel::forever) return {};
    return {ticks / kernel::ticks_per_second,
            ticks % kernel::ticks_per_second * (1'000'000 / kernel::ticks_per_second)};
}

template<class Value>
int store(const Value& value, void* to, int* length) {
    if (*length < int(sizeof value)) return -error_invalid;
    std::memcpy(to, &value, sizeof value);
    *length = sizeof value;
    return 0;
}

} // namespace

int answer(int result) {
    return result >= 0 ? result : fail(-result);
}

// ------------------------------------------------------------------------------- what a family need not have

int Socket::bind(const sockaddr*, int) {
    return -error_not_supported;
}
int Socket::listen(int) {
    return -error_not_supported;
}
std::shared_ptr<Socket> Socket::accept() {
    return nullptr;
}
int Socket::connect(const sockaddr*, int) {
    return -error_not_supported;
}
int Socket::shutdown(int how) {
    if (how != shut_write) ended_reading = true;
    if (how != shut_read) ended_writing = true;
    wake();
    return 0;
}
int Socket::peerAddress(sockaddr_storage*) {
    return -error_not_connected;
}
int Socket::control(int, intptr_t) {
    return -error_not_supported;
}

Packet* Socket::receivePacket(int* length, int flags) {
    Packet* packet = packetCreate(*length);
    if (!packet) return *length = -error_no_buffers, nullptr;
    Received received;
    *length = packet->length = receive(packet->data, *length, flags, &received);
    if (*length > 0) return packet;
    packet->length = 0;
    m_freem(packet);
    return nullptr;
}

// ---------------------------------------------------------------------------------------------- common options

int Socket::getOption(int at_level, int option, void* value, int* length) {
    if (at_level != level) return -error_not_supported;
    switch (option) {
    case reuse_address:
    case keep_alive:
    case dont_route:
    case broadcast:
    case reuse_port:
        return store(int((options & option) != 0), value, length);
    case socket_option::linger:
        return store(this->linger, value, length);
    case send_buffer:
        return store(send_size, value, length);
    case receive_buffer:
        return store(receive_size, value, length);
    case socket_option::send_low_water:
        return store(this->send_low_water, value, length);
    case socket_option::receive_low_water:
        return store(this->receive_low_water, value, length);
    case send_time_out:
        return store(timeOf(send_ticks), value, length);
    case receive_time_out:
        return store(timeOf(receive_ticks), value, length);
    case socket_option::error:
        return store(takeError(), value, length);
    case socket_option::type:
        return store(int(type), value, length);
    default:
        return -error_not_supported;
    }
}

int Socket::setOption(int at_level, int option, const void* value, int length) {
    if (at_level != level) return -error_not_supported;
    if (option == socket_option::linger) {
        if (length < int(sizeof this->linger)) return -error_invalid;
        std::memcpy(&this->linger, value, sizeof this->linger);
        return 0;
    }
    if (option == send_time_out || option == receive_time_out) {
        timeval time;
        if (length < int(sizeof time)) return -error_invalid;
        std::memcpy(&time, value, sizeof time);
        if (time.tv_sec < 0 || time.tv_usec < 0) return -error_invalid;
        (option == send_time_out ? send_ticks : receive_ticks) = ticksOf(time);
        return 0;
    }
    int number;
    if (length < int(sizeof number)) return -error_invalid;
    std::memcpy(&number, value, sizeof number);
    if (option & flag_options && (option & ~flag_options) == 0) {
        options = number ? options | option : options & ~option;
        return 0;
    }
    if (number <= 0) return -error_invalid;
    const int size = std::min(number, largest_buffer);
    switch (option) {
    case send_buffer:
        send_size = size;
        return 0;
    case receive_buffer:
        receive_size = size;
        return 0;
    case socket_option::send_low_water:
        this->send_low_water = size;
        return 0;
    case socket_option::receive_low_water:
        this->receive_low_water = size;
        return 0;
    default:
        return -error_not_supported;
    }
}

// ------------------------------------------------------------------------------------------- errors and waking

int Socket::takeError() {
    return std::exchange(error_, 0);
}

void Socket::fail(int error, bool had_all) {
    error_ = error;
    if (!had_all) lost = error;
    wake();
}

// Also when somebody who sent has taken the error: half a job would pass for a whole one.
int Socket::endOfData() {
    takeError();
    return -lost;
}

void Socket::wake() {
    wakeReaders();
    wakeWriters();
}

void Socket::wakeReaders() {
    reading_.wake();
    if (!selecting_.empty() && readable()) wakeSelecting(SelectType::read);
}

void Socket::wakeWriters() {
    writing_.wake();
    if (!selecting_.empty() && writable()) wakeSelecting(SelectType::write);
}

void Socket::wakeSelecting(SelectType type) {
    std::erase_if(selecting_, [type](const SelectNode& node) {
        if (selWakeupType(node) != type) return false;
        selWakeup(node);
        return true;
    });
}

// ------------------------------------------------------------------------------------------------- descriptors

// The side towards the I/O system. A descriptor's value is the address of its SocketFile, which this checks
// before it is followed: other devices have values of their own.
struct SocketFile {
    std::shared_ptr<Socket> socket;

    static std::vector<SocketFile*> all;
    static SocketFile* of(intptr_t value) {
        auto* file = reinterpret_cast<SocketFile*>(value);
        return std::binary_search(all.begin(), all.end(), file) ? file : nullptr;
    }

    static int close(intptr_t value) {
        std::unique_ptr<SocketFile> file(of(value));
        assert(file);
        all.erase(std::lower_bound(all.begin(), all.end(), file.get()));
        NetworkLock lock;
        Socket& socket = *file->socket;
        socket.closed = true;
        socket.close();
        socket.wake();
        return 0;
    }

    static int read(intptr_t value, void* buffer, int length) {
        return answer(receiveFrom(of(value)->socket, buffer, length, 0, nullptr));
    }
    static int write(intptr_t value, const void* data, int length) {
        return answer(sendTo(of(value)->socket, data, length, 0, nullptr, 0));
    }

    static int ioctl(intptr_t value, int request, intptr_t argument) {
        const std::shared_ptr<Socket> socket = of(value)->socket;
        NetworkLock lock;
        if (socket->closed) return answer(-error_bad_descriptor);
        switch (request) {
        case fio_select:
            return select(*socket, *reinterpret_cast<const SelectNode*>(argument));
        case fio_unselect:
            return unselect(*socket, *reinterpret_cast<const SelectNode*>(argument));
        case fio_bytes_waiting:
            if (!argument) return answer(-error_invalid);
            *reinterpret_cast<int*>(argument) = socket->bytesWaiting();
            return 0;
        case fio_no_wait:
            if (!argument) return answer(-error_invalid);
            socket->non_blocking = *reinterpret_cast<const int*>(argument) != 0;
            return 0;
        case fio_is_terminal:
            return 0;
        default:
            return answer(socket->control(request, argument));
        }
    }

    static int select(Socket& socket, const SelectNode& node) {
        const bool ready = selWakeupType(node) == SelectType::read ? socket.readable() : socket.writable();
        if (!ready) socket.selecting_.push_back(node);
        return ready;
    }
    static int unselect(Socket& socket, const SelectNode& node) {
        std::erase_if(socket.selecting_, [&node](const SelectNode& waiting) {
            return waiting.task == node.task && waiting.descriptor == node.descriptor &&
                   waiting.type == node.type;
        });
        return 0;
    }
};
std::vector<SocketFile*> SocketFile::all; // by address

namespace {

DeviceHeader device{.name = "socket"};

struct Family {
    int family, back_end_family;
    SocketMaker maker;
};
std::vector<Family> families;

} // namespace

int sockLibInit() {
    if (device.driver > 0) return 0;
    device.driver = iosDrvInstall({.close = SocketFile::close,
                                   .read = SocketFile::read,
                                   .write = SocketFile::write,
                                   .ioctl = SocketFile::ioctl});
    return device.driver > 0 && iosDevAdd(&device, "socket", device.driver) == 0 ? 0 : -1;
}

int sockLibAdd(SocketMaker maker, int family, int back_end_family) {
    const bool known = std::any_of(families.begin(), families.end(),
                                   [family](const Family& other) { return other.family == family; });
    if (known || !maker) return -1;
    families.push_back({family, back_end_family, maker});
    return 0;
}

int descriptorFor(std::shared_ptr<Socket> socket) {
    auto file = std::make_unique<SocketFile>(SocketFile{std::move(socket)});
    SocketFile* const made = file.release(); // the I/O system closes it when it has no descriptor left
    SocketFile::all.insert(std::lower_bound(SocketFile::all.begin(), SocketFile::all.end(), made), made);
    return iosFdNew(&device, "socket", reinterpret_cast<intptr_t>(made));
}

std::shared_ptr<Socket> socketOf(int descriptor) {
    const SocketFile* file = SocketFile::of(iosFdValue(descriptor));
    return file ? file->socket : fail(error_bad_descriptor, nullptr);
}

int socket(int family, int type, int protocol) {
    const auto found = std::find_if(families.begin(), families.end(),
                                    [family](const Family& known) { return known.family == family; });
    if (found == families.end()) return answer(-error_family_unsupported);
    NetworkLock lock;
    std::shared_ptr<Socket> made = found->maker(found->back_end_family, type, protocol);
    return made ? descriptorFor(std::move(made)) : -1;
}

} // namespace vireo
