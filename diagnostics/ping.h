#pragma once

// Echo requests to a host, over IPv4 and IPv6.

#include "datastore/waiter.h"
#include "net/sockets/socket_address.h"

#include <functional>
#include <optional>
#include <string>

namespace vireo {

struct PingTarget {
    bool is_ipv6 = false;
    uint32_t ipv4 = 0;
    uint8_t ipv6[16] = {};
};

struct PingResult {
    enum Kind { reply, timed_out, too_short, other_type } kind = timed_out;
    int time = 0;                               // ms
    int length = 0, time_to_live = 0, type = 0; // of the message; IPv6 does not tell how long it had to live
    std::string from;
};

// One socket for a series of them.
class Ping {
public:
    explicit Ping(const PingTarget& target);
    ~Ping();
    Ping(const Ping&) = delete;
    bool isOpen() const { return socket_ >= 0; }

    // Sends `size` bytes and waits for them to come back. Nothing when `stopped` says so; it is asked after each change that
    // `waiter` follows.
    std::optional<PingResult> send(int size, uint64_t timeout, Waiter& waiter,
                                   const std::function<bool()>& stopped);

private:
    bool isOurs(const uint8_t* message, int length, PingResult* result) const;
    bool receive(int size, PingResult* result);

    const PingTarget target_;
    const uint16_t identifier_;
    uint16_t sequence_ = 0;
    int socket_ = -1;
};

} // namespace vireo
