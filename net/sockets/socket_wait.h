#pragma once

// How the core waits for sockets, for the files that make up the calls.

#include "net/sockets/socket_core.h"
#include "platform/errors.h"

#include <algorithm>

namespace vireo {

// Repeats `attempt` until it answers something other than -error_would_block, if the socket and the flags let
// it wait. With the network lock held.
template<class Attempt>
int untilPossible(Socket& socket, SelectType type, int flags, Attempt attempt) {
    const int ticks = type == SelectType::read ? socket.receive_ticks : socket.send_ticks;
    const uint64_t start = kernel::uptime();
    for (;;) {
        if (socket.closed) return -error_bad_descriptor;
        const int result = attempt();
        if (result != -error_would_block || socket.non_blocking || flags & message_no_wait) return result;
        int left = kernel::forever;
        if (ticks != kernel::forever) {
            left = int(std::max<int64_t>(0, ticks - int64_t(kernel::uptime() - start)));
            if (left == 0) return -error_would_block;
        }
        socket.waitPoint(type).wait(left);
    }
}

// Both return the number of bytes, or a negative error.
int receiveFrom(const std::shared_ptr<Socket>& socket, void* buffer, int size, int flags, Received* received);
int sendTo(const std::shared_ptr<Socket>& socket, const void* data, int length, int flags, const sockaddr* to,
           int to_length);

} // namespace vireo
