// Whatever servers send, to a client that goes through its whole life. The input is a series of datagrams, each
// behind two bytes: its length, and how long to wait after it. Those that look like an answer get the right
// numbers, so that they are taken.

#include "net/ipconfig/datagram.h"
#include "net/ipconfig/dhcp_client.h"
#include "platform/bytes.h"

#include <algorithm>
#include <cstdlib>

namespace vireo {
namespace {

constexpr size_t at_transaction = 4, at_mac = 28, at_cookie = 236, at_options = 240;

struct FuzzHost final : DhcpHost {
    int64_t time = 0;
    uint32_t numbers = 0;
    std::vector<uint8_t> sent;
    int64_t now() override { return time; }
    uint32_t random() override { return ++numbers; }
    const uint8_t* mac() override { return reinterpret_cast<const uint8_t*>("\2\0\0\0\0\3"); }
    bool send(const std::vector<uint8_t>& message, uint32_t source, uint32_t destination) override {
        sent = message;
        const auto packet = udpDatagram(source, destination, dhcp_client_port, dhcp_server_port, message);
        if (udpData(packet, dhcp_server_port).size() != message.size()) std::abort();
        return true;
    }
    bool addressInUse(uint32_t address) override { return address % 7 == 0; }
    uint32_t wantedAddress() override { return ipv4(10, 0, 0, 7); }
    void addOptions(DhcpWriter&, const DhcpLease*) override {}
    void addIdentity(DhcpWriter&) override {}
    int64_t timeToCollectOffers() override { return 5; }
    bool preferOffer(const DhcpMessage* best, const DhcpMessage&) override { return !best; }
    bool acceptsBootp() override { return true; }
    uint32_t configServer() override { return ipv4(1, 1, 1, 1); }
    bool takeLease(const DhcpLease& lease) override {
        if (!lease.endless && (lease.t1 >= lease.t2 || lease.t2 >= lease.length)) std::abort();
        return lease.parameters.offered != ipv4(9, 9, 9, 9);
    }
    void loseAddress() override {}
    bool keepOldAddress() override { return false; }
    void warn(uint32_t, uint32_t) override {}
    void clear(uint32_t) override {}
    void report(const char*) override {}
};

void pass(DhcpClient& client, FuzzHost& host, int64_t seconds) {
    const int64_t end = host.time + seconds;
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
    std::span<const uint8_t> input(data, size);
    udpData(input, dhcp_client_port);

    FuzzHost host;
    DhcpClient client(host);
    client.start();
    pass(client, host, 11);
    while (input.size() > 2) {
        const size_t length = std::min<size_t>(input[0] * 4, input.size() - 2);
        const int64_t wait = int64_t{1} << (input[1] % 24);
        std::vector<uint8_t> message(at_options);
        message[0] = 2;
        std::copy_n(host.mac(), 6, &message[at_mac]);
        if (host.sent.size() > at_options) std::copy_n(&host.sent[at_transaction], 4, &message[at_transaction]);
        storeBig32(&message[at_cookie], 0x63825363);
        message[16] = 10, message[19] = input[1]; // an offered address
        message.insert(message.end(), input.begin() + 2, input.begin() + 2 + static_cast<long>(length));
        client.onMessage(message);
        client.onMessage(input.subspan(2, length));
        if (input[1] == 0xFF) client.verify();
        pass(client, host, wait);
        input = input.subspan(2 + length);
    }
    client.release(true);
    return 0;
}
