// Whatever servers send, to a client that goes through its whole life. The input is a series of messages, each behind two
// bytes: its length, and what happens after it. They get the right numbers, so that they are taken.

#include "net/ipv6config/dhcpv6_client.h"
#include "platform/bytes.h"

#include <algorithm>
#include <cstdlib>
#include <set>

namespace vireo {
namespace {

struct FuzzHost final : Dhcpv6Host {
    int64_t time = 0;
    uint32_t numbers = 0;
    std::vector<uint8_t> sent;
    std::set<Ipv6Bytes> held;
    int64_t now() override { return time; }
    uint32_t random() override { return numbers = numbers * 1664525 + 1013904223; }
    Duid duid() override { return {1, 2, 3}; }
    void send(const std::vector<uint8_t>& message) override { sent = message; }
    void addName(Dhcpv6Writer&) override {}
    void addressLeased(const Dhcpv6Address& address) override { held.insert(address.address); }
    void addressLost(const Ipv6Bytes& address) override {
        if (!held.erase(address)) std::abort();
    }
    void onReply(const Dhcpv6Message&) override {}
};

void pass(Dhcpv6Client& client, FuzzHost& host, int64_t milliseconds) {
    const int64_t end = host.time + milliseconds;
    for (int steps = 0; client.wakeAt() <= end; ++steps) {
        if (steps > 100000) std::abort(); // it turns round and round
        host.time = std::max(host.time, client.wakeAt());
        client.onTime();
    }
    host.time = end;
}

} // namespace
} // namespace vireo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    FuzzHost host;
    Dhcpv6Client client(host);
    std::span<const uint8_t> input(data, size);
    client.start(size % 8 == 0);
    pass(client, host, 1500);
    while (input.size() > 2) {
        const size_t length = std::min<size_t>(input[0], input.size() - 2);
        const uint8_t then = input[1];
        std::vector<uint8_t> message(4);
        if (!host.sent.empty()) std::copy_n(host.sent.begin(), 4, message.begin());
        message[0] = uint8_t(then & 1 ? Dhcpv6Type::advertise : Dhcpv6Type::reply);
        for (uint8_t option : {1, 2})
            message.insert(message.end(), {0, option, 0, 3, 1, 2, 3});
        message.insert(message.end(), input.begin() + 2, input.begin() + 2 + long(length));
        client.onMessage(message);
        client.onMessage(input.subspan(2, length));
        if (!host.held.empty() && then >> 5 >= 5) {
            const Ipv6Bytes address = *host.held.begin();
            if (then >> 5 == 5) client.confirm();
            if (then >> 5 == 6) host.held.erase(address), client.release(address);
            if (then >> 5 == 7) host.held.erase(address), client.decline(address);
        }
        pass(client, host, int64_t{1} << (then & 30));
        input = input.subspan(2 + length);
    }
    client.stop();
    return 0;
}
