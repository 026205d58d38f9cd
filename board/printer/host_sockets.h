#pragma once

// Sockets of the machine that the card runs on, for what stands inside the printer. None of their calls waits: whoever uses
// them is woken when there is something to do, and tries again.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace printer {

class HostSockets;

class HostSocket {
public:
    ~HostSocket();
    HostSocket(const HostSocket&) = delete;

    // The number of bytes, or one of these. A stream reads 0 when the other side has ended.
    static constexpr int later = -1, broken = -2;
    int read(void* buffer, size_t size);
    int write(std::string_view data);

    void endWriting();
    void breakOff(); // the other side shall see an abort, not an end
    uint16_t port() const;
    std::unique_ptr<HostSocket> accept(); // null when nobody waits

private:
    friend class HostSockets;
    HostSocket(HostSockets& all, int descriptor);
    int outcome(bool& ready);

    HostSockets& all_;
    const int descriptor_;
    bool readable_ = false, writable_ = false;
};
using HostSocketPtr = std::unique_ptr<HostSocket>;

class HostSockets {
public:
    explicit HostSockets(std::function<void()> wake); // called by a thread of the kernel
    ~HostSockets();

    HostSocketPtr connect(const std::string& address, bool datagram); // "127.0.0.1:80", "[::1]:80"
    HostSocketPtr listen();                                           // at a free port of the loopback
    static bool isAddress(const std::string& address);

private:
    friend class HostSocket;
    static void watch(void* self);
    HostSocketPtr add(int descriptor);

    const std::function<void()> wake_;
    const int events_;
    std::map<int, HostSocket*> sockets_; // by descriptor
    bool watched_ = false;
};

} // namespace printer
