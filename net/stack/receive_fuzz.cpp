// Frames of any kind from the wire, against a card with open sockets. The input is a series of frames, each
// behind four bytes: its length, what shall be put right in it, and how long to wait after it. Without repairs
// hardly any would get past the sums.

#include "net/sockets/mac_socket.h"
#include "net/sockets/socket.h"
#include "net/stack/hooks.h"
#include "net/stack/interface.h"
#include "platform/task.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <cstring>

namespace vireo {
namespace {

enum Repair : uint8_t { addresses = 1, sums = 2, lengths = 4, in_window = 8, to_service = 16 };

constexpr int ip_at = 14, icmp = 1, tcp = 6, udp = 17, icmpv6_protocol = 58;
constexpr uint16_t service = 5000;

WirePort* port;
ethernet::TestWire::Peer* peer;
uint32_t next_sequence = 1, next_acknowledged = 1; // what the card's last segment lets a peer say

void putSum(uint8_t* at, const Bytes& summed) {
    const uint16_t sum = internetSum(summed);
    std::memcpy(at, &sum, sizeof sum);
}

void repairSegment(uint8_t* segment, size_t length, int protocol, const Bytes& pseudo, uint8_t repairs) {
    const size_t sum_at = protocol == tcp ? 16 : protocol == udp ? 6 : 2;
    if (length < sum_at + 2) return;
    if (repairs & to_service && (protocol == tcp || protocol == udp)) storeBig16(segment + 2, service);
    if (repairs & in_window && protocol == tcp) {
        storeBig32(segment + 4, next_sequence);
        storeBig32(segment + 8, next_acknowledged);
    }
    if (repairs & lengths && protocol == udp) storeBig16(segment + 4, uint32_t(length));
    if (!(repairs & sums)) return;
    std::memset(segment + sum_at, 0, 2);
    putSum(segment + sum_at, (protocol == icmp ? Bytes() : pseudo) + Bytes(segment, segment + length));
}

void repair(Bytes& frame, uint8_t repairs) {
    if (frame.size() < ip_at + 20) return;
    uint8_t* const ip = &frame[ip_at];
    const size_t size = frame.size() - ip_at;
    const int type = loadBig16(&frame[12]);
    if (repairs & addresses) std::memcpy(&frame[0], test_station, mac_length);
    if (type == 0x0800) {
        if (repairs & lengths) storeBig16(ip + 2, uint32_t(size));
        if (repairs & addresses) storeLittle32(ip + 16, test_address);
        const size_t header = std::clamp<size_t>((ip[0] & 15) * 4, 20, size);
        const size_t length = size - header;
        repairSegment(ip + header, length, ip[9],
                      Bytes(ip + 12, ip + 20) + Bytes{0, ip[9], uint8_t(length >> 8), uint8_t(length)},
                      repairs);
        if (repairs & sums) {
            ip[10] = ip[11] = 0;
            putSum(ip + 10, Bytes(ip, ip + header));
        }
    } else if (type == 0x86DD && size > 40) {
        const size_t length = size - 40;
        if (repairs & lengths) storeBig16(ip + 4, uint32_t(length));
        if (repairs & addresses) std::copy(all_nodes.begin(), all_nodes.end(), ip + 24);
        const Bytes pseudo =
            Bytes(ip + 8, ip + 40) + Bytes{0, 0, uint8_t(length >> 8), uint8_t(length), 0, 0, 0, ip[6]};
        repairSegment(ip + 40, length, ip[6], pseudo, repairs);
    }
}

void listenToCard() {
    Bytes frame;
    while (!(frame = peer->receive(0)).empty()) {
        if (loadBig16(&frame[12]) != 0x0800 || frame[ip_at + 9] != tcp || frame.size() < ip_at + 40) continue;
        const uint8_t* segment = &frame[ip_at + 20];
        const int data = loadBig16(&frame[ip_at + 2]) - 20 - (segment[12] >> 4) * 4;
        next_sequence = loadBig32(segment + 8);
        next_acknowledged = loadBig32(segment + 4) + uint32_t(std::max(0, data)) + (segment[13] & 3 ? 1 : 0);
    }
}

void serve(int descriptor) {
    char buffer[3000];
    for (int length; (length = recv(descriptor, buffer, sizeof buffer, 0)) > 0;)
        send(descriptor, buffer, length, 0);
    close(descriptor);
}

void serveConnections() {
    const int listener = socket(family_ipv6, socket_stream, 0);
    const sockaddr_in6 here{.sin6_port = swap16(service)};
    bind(listener, &here);
    listen(listener, 20);
    for (int one; (one = accept(listener, nullptr, nullptr)) >= 0 || errno;) {
        if (one >= 0 && taskSpawn("one", 70, 0, 20000, serve, one) < 0) close(one);
    }
}

void serveDatagrams(int family, int type, int protocol) {
    const int descriptor = socket(family, type, protocol);
    const sockaddr_in6 here{.sin6_port = swap16(service)};
    if (type == socket_datagram) bind(descriptor, &here);
    char buffer[9000];
    sockaddr_storage from;
    for (;;) {
        int from_length = sizeof from;
        auto* address = reinterpret_cast<sockaddr*>(&from);
        const int length = recvfrom(descriptor, buffer, sizeof buffer, 0, address, &from_length);
        if (length >= 0 && type == socket_datagram) sendto(descriptor, buffer, length, 0, address, from_length);
    }
}

} // namespace

// The stack chains the fragments of an IPv6 packet by addresses within them, where the leak checker does not look by itself.
extern "C" const char* __lsan_default_options() {
    return "use_unaligned=1";
}

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    port = &WirePort::start();
    peer = new ethernet::TestWire::Peer(*new ethernet::TestWire(port->jack));
    netmac_init();
    const int frames = socket(family_mac, socket_datagram, 0);
    const sockaddr_mac any{};
    bind(frames, &any);
    ipv6StartLinkLocal(test_interface);
    ipv6AcceptAdvertisements(true);
    taskSpawn("tcp", 70, 0, 20000, serveConnections);
    taskSpawn("udp", 70, 0, 20000, serveDatagrams, family_ipv6, socket_datagram, 0);
    taskSpawn("raw4", 70, 0, 20000, serveDatagrams, family_ipv4, socket_raw, icmp);
    taskSpawn("raw6", 70, 0, 20000, serveDatagrams, family_ipv6, socket_raw, icmpv6_protocol);
    taskDelay(500);
    endAsTestsDo();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr size_t prefix = 4;
    while (size > prefix) {
        const size_t length = std::min<size_t>(loadLittle16(data) % ethernet::largest_frame, size - prefix);
        Bytes frame(data + prefix, data + prefix + length);
        repair(frame, data[2]);
        if (!frame.empty()) peer->send(frame);
        taskDelay(data[3] % 16 == 15 ? data[3] * 4 : 1);
        listenToCard();
        data += prefix + length;
        size -= prefix + length;
    }
    return 0;
}

} // namespace vireo
