#pragma once

// The frame of the two small servers for the card's own tasks: a task with a listener that comes and goes with IPv4, and that
// the network can reach only when a setting says so.

#include "datastore/waiter.h"

#include <cstdint>

namespace vireo {

class LocalServer {
public:
    explicit LocalServer(uint16_t port) : port_(port) {}
    virtual ~LocalServer() = default;
    int launch(const char* task, int stack_size); // 0 or -1. The server must outlive its task

protected:
    virtual void accepted(int connection) = 0;
    virtual void networkGone() {} // also at the end: connections go
    virtual void addTo(Waiter&) {}
    virtual void serve(const Waiter&) {}
    virtual void onChange(const Notification&) {}
    virtual void follow(Waiter&) {} // what else `onChange` gets

private:
    void run();
    void openListener();
    void closeListener();
    void notice(const Notification& change);

    const uint16_t port_;
    int listener_ = -1;
    bool ended_ = false;
};

inline constexpr int local_buffer_size = 13312; // of sockets, and of what goes through them at once
void setBuffers(int connection);

} // namespace vireo
