// Frames of anybody on the wire, while the card listens for datagrams and connections, and asks a file server.

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "net/ipx/ipx.h"
#include "net/ipx/ncp.h"
#include "net/ipx/spx.h"
#include "net/stack/boot_record.h"
#include "platform/task.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <cstring>

namespace vireo {
namespace {

constexpr uint16_t service = 0x400C, client = 0x4100;
constexpr uint16_t targets[] = {service, ipx_socket_diagnostics, ipx_socket_rip, client, client + 1};
ethernet::TestWire::Peer* peer;

// Reads whatever comes, and says something back.
void serveConnections() {
    const int listener = socket(family_ipx, socket_sequenced, 5);
    const sockaddr_nw here{.snw_socket = swap16(service)};
    if (bind(listener, &here) < 0 || listen(listener, 3) < 0) return;
    for (int client; (client = accept(listener, nullptr, nullptr)) >= 0; close(client)) {
        char data[1000];
        while (recv(client, data, sizeof data, 0) > 0)
            send(client, "answer", 6, message_no_wait);
    }
}

void answerDatagrams() {
    const int descriptor = socket(family_ipx, socket_datagram, 0);
    const sockaddr_nw here{.snw_socket = swap16(ipx_socket_diagnostics)};
    if (bind(descriptor, &here) < 0) return;
    for (;;) {
        char data[1000];
        sockaddr_nw from;
        int length = sizeof from;
        const int size =
            recvfrom(descriptor, data, sizeof data, 0, reinterpret_cast<sockaddr*>(&from), &length);
        if (size >= 0) sendto(descriptor, data, size, 0, reinterpret_cast<sockaddr*>(&from), length);
    }
}

void askServer() {
    const sockaddr_nw here{.snw_socket = swap16(client)};
    sockaddr_nw there{.snw_frame_type = ipx_ethernet_ii};
    std::copy(peer_station.begin(), peer_station.end(), there.snw_node);
    for (int round = 0;; ++round) {
        const int server = socket(family_ipx, socket_sequenced, ncp_protocol_number);
        if (round % 2) setsockopt(server, ncp_option_level, ncp_option_checksum, 1);
        char answer[1000];
        if (bind(server, &here) == 0 && connect(server, &there) == 0)
            while (send(server, "question", 8, 0) > 0 && recv(server, answer, sizeof answer, 0) > 0) {
            }
        close(server);
        taskDelay(1);
    }
}

} // namespace
} // namespace vireo

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    using namespace vireo;
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    nmInit();
    dmInit(0, dm_mode_no_writer);
    WirePort& port = WirePort::start();
    peer = new ethernet::TestWire::Peer(*new ethernet::TestWire(port.jack));
    std::strcpy(sysBootParams.device, "test");
    sysBootParams.unit = 0;
    if (ipxStartup() != 0) std::abort();
    taskSpawn("server", 70, 0, 0x8000, serveConnections);
    taskSpawn("datagrams", 70, 0, 0x8000, answerDatagrams);
    taskSpawn("client", 70, 0, 0x8000, askServer);
    taskDelay(1);
    endAsTestsDo();
    return 0;
}

// Each piece begins with the kind of its frame and its length. With the highest bit, the packet's length and addresses are made right.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    const uint8_t* const end = data + size;
    while (end - data >= 2) {
        const uint8_t kind = *data++;
        const size_t length = std::min<size_t>(*data, size_t(end - data - 1));
        ++data;
        Bytes packet(data, data + length);
        data += length;
        if (kind & 0x80 && packet.size() >= 30) {
            storeBig16(packet.data() + 2, uint32_t(packet.size()));
            storeBig16(packet.data() + 16, targets[(kind >> 2 & 15) % std::size(targets)]);
            std::copy(peer_station.begin(), peer_station.end(), packet.begin() + 22);
        }
        const Bytes headers[] = {{0x81, 0x37},
                                 Bytes{0, uint8_t(length)},
                                 Bytes{0, uint8_t(length + 3), 0xE0, 0xE0, 3},
                                 Bytes{0, uint8_t(length + 8), 0xAA, 0xAA, 3, 0, 0, 0, 0x81, 0x37}};
        Bytes frame = Bytes(6, 0xFF) + peer_station + headers[kind % 4] + packet;
        frame.resize(std::max<size_t>(frame.size(), 60));
        peer->send(frame);
        taskDelay(kind & 0x40 ? 100 : 1);
        while (!peer->receive(0).empty()) {
        }
    }
    return 0;
}
