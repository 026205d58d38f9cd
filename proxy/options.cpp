#include "proxy/options.h"

#include "net/sockets/socket.h"
#include "platform/bytes.h"
#include "platform/errors.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace vireo {

namespace {

constexpr size_t value_at = 8, largest_value = 64;

struct Name {
    int level, option;
};

Name nameOf(std::string_view text) {
    if (text.size() < value_at) return {-1, -1};
    return {int(loadBig32(text.data())), int(loadBig32(text.data() + 4))};
}

bool isTime(Name name) {
    return name.level == socket_option::level &&
           (name.option == socket_option::send_time_out || name.option == socket_option::receive_time_out);
}

// Addresses are in network order on both sides. Behind that of an IPv6 group stands the number of an interface.
size_t addressBytes(Name name) {
    if (name.level == ip_option::level &&
        (name.option == ip_option::multicast_interface || name.option == ip_option::join_group ||
         name.option == ip_option::leave_group))
        return sizeof(ip_mreq);
    if (name.level == ipv6_option::level &&
        (name.option == ipv6_option::join_group || name.option == ipv6_option::leave_group))
        return sizeof(in6_pktinfo::ipi6_addr);
    return 0;
}

// Between the printer's order of bytes and ours, in either direction.
void turnWords(Name name, uint8_t* value, size_t length) {
    for (size_t at = std::min(addressBytes(name), length); at + 4 <= length; at += 4)
        storeBig32(value + at, loadLittle32(value + at));
}

} // namespace

int getXipOption(int socket, std::string_view question, std::string& value) {
    const Name name = nameOf(question);
    alignas(8) uint8_t bytes[largest_value] = {};
    int length = sizeof bytes;
    if (getsockopt(socket, name.level, name.option, bytes, &length) < 0) return errno;
    if (isTime(name)) {
        timeval time;
        std::memcpy(&time, bytes, sizeof time);
        const uint32_t words[] = {uint32_t(time.tv_sec), uint32_t(time.tv_usec)};
        std::memcpy(bytes, words, length = sizeof words);
    }
    turnWords(name, bytes, size_t(length));
    value.assign(reinterpret_cast<const char*>(bytes), size_t(length));
    return 0;
}

int setXipOption(int socket, std::string_view option) {
    const Name name = nameOf(option);
    alignas(8) uint8_t bytes[largest_value] = {};
    const size_t length = option.size() - std::min(value_at, option.size());
    if (length == 0 || length > sizeof bytes) return error_invalid;
    std::memcpy(bytes, option.data() + value_at, length);
    turnWords(name, bytes, length);
    if (!isTime(name)) return setsockopt(socket, name.level, name.option, bytes, int(length)) < 0 ? errno : 0;
    const timeval time{int64_t(loadLittle32(bytes)), int32_t(loadLittle32(bytes + 4))};
    return setsockopt(socket, name.level, name.option, time) < 0 ? errno : 0;
}

int receiveBufferOf(std::string_view option) {
    const Name name = nameOf(option);
    const bool is_that = name.level == socket_option::level && name.option == socket_option::receive_buffer;
    return is_that && option.size() >= value_at + 4 ? std::max(int(loadBig32(option.data() + value_at)), 1) : 0;
}

} // namespace vireo
