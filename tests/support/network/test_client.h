#pragma once

// A client of a TCP service, beside it on the same card: it comes over the loopback interface or to the card's own address.

#include "net/sockets/socket.h"
#include "platform/errors.h"
#include "platform/task.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

namespace vireo {

class TestClient {
public:
    explicit TestClient(int port = 9100, uint32_t address = loopback_ipv4)
        : TestClient(ipv4Address(address, static_cast<uint16_t>(port)), family_ipv4) {}
    explicit TestClient(const sockaddr_in6& there) : TestClient(there, family_ipv6) {}
    ~TestClient() { close(); }
    TestClient(const TestClient&) = delete;

    bool connected() const { return connected_; }
    bool send(std::string_view data) { // all of it, for as long as it takes
        while (!data.empty()) {
            const int sent =
                vireo::send(socket_, data.data(), static_cast<int>(std::min<size_t>(data.size(), 50'000)), 0);
            if (sent <= 0) return false;
            data.remove_prefix(static_cast<size_t>(sent));
        }
        return true;
    }
    void end() { shutdown(socket_, shut_write); }

    // What comes until the service ends the connection. `wasReset` says how it ended.
    std::string answer() {
        std::string text;
        char buffer[4096];
        int length;
        while ((length = recv(socket_, buffer, sizeof buffer, 0)) > 0)
            text.append(buffer, static_cast<size_t>(length));
        reset_ = length < 0;
        return text;
    }
    bool wasReset() const { return reset_; }

    // What has come so far.
    std::string heard() {
        char buffer[4096];
        const int length = recv(socket_, buffer, sizeof buffer, message_no_wait);
        return {buffer, static_cast<size_t>(std::max(length, 0))};
    }
    bool ended() { // by the service
        char next;
        const int length = recv(socket_, &next, 1, message_peek | message_no_wait);
        return length == 0 || (length < 0 && errno != error_would_block);
    }

    void reset() { // goes without a word
        setsockopt(socket_, socket_option::level, socket_option::linger, linger{1, 0});
        close();
    }
    void close() {
        if (socket_ >= 0) vireo::close(std::exchange(socket_, -1));
    }

private:
    template<class Address>
    TestClient(const Address& there, int family)
        : socket_(vireo::socket(family, socket_stream, 0)), connected_(connect(socket_, &there) == 0) {}

    int socket_;
    bool connected_, reset_ = false;
};

} // namespace vireo
