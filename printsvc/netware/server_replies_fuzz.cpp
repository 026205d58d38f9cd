// Answers of a file server that says anything: each piece of the input answers one question of the card.

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "datastore/waiter.h"
#include "net/ipx/ipx.h"
#include "net/stack/boot_record.h"
#include "platform/task.h"
#include "printsvc/netware/notices.h"
#include "printsvc/netware/sap.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <cstring>

namespace vireo {
namespace {

ethernet::TestWire::Peer* peer;
Bytes answers; // what is left of the input

// The first byte of each answer is its length; the head is made right, but for completion and status.
void serveCard() {
    for (;;) {
        const Bytes frame = peer->receive();
        if (frame.size() < 51 || loadBig16(frame.data() + 30) != ipx_socket_ncp) continue;
        const size_t length = answers.empty() ? 0 : std::min<size_t>(answers[0] * 2u, answers.size() - 1);
        Bytes data{0x33, 0x33, frame[46], 1, 1, 0};
        if (!answers.empty()) {
            data.insert(data.end(), answers.begin() + 1, answers.begin() + 1 + long(length));
            answers.erase(answers.begin(), answers.begin() + 1 + long(length));
        }
        data.resize(std::max<size_t>(data.size(), 8));
        Bytes ipx(frame.begin() + 14, frame.begin() + 44);
        std::swap_ranges(ipx.begin() + 6, ipx.begin() + 18, ipx.begin() + 18);
        storeBig16(ipx.data() + 2, uint32_t(ipx.size() + data.size()));
        Bytes reply = Bytes(frame.begin() + 6, frame.begin() + 12) + Bytes(frame.begin(), frame.begin() + 6) +
                      Bytes{0x81, 0x37} + ipx + data;
        reply.resize(std::max<size_t>(reply.size(), 60));
        peer->send(reply);
    }
}

} // namespace
} // namespace vireo

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    using namespace vireo;
    kernel::start({.clock = kernel::Clock::jumping});
    startPlatform();
    endAsTestsDo();
    nmInit();
    dmInit(0, dm_mode_no_writer);
    WirePort& port = WirePort::start();
    peer = new ethernet::TestWire::Peer(*new ethernet::TestWire(port.jack));
    std::strcpy(sysBootParams.device, "test");
    sysBootParams.unit = 0;
    if (ipxStartup() != 0) std::abort();
    taskSpawn("server", 60, 0, 0x8000, serveCard);
    taskDelay(1);
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    sapEntries({reinterpret_cast<const char*>(data), size}, ipx_ethernet_ii);
    answers = Bytes{0} + Bytes(data, data + size); // the connection is made
    Waiter waiter;
    FileServer server{[&waiter](int descriptor) { return waiter.isReadable(descriptor, 0); }};
    sockaddr_nw there{.snw_frame_type = ipx_ethernet_ii};
    std::copy(peer_station.begin(), peer_station.end(), there.snw_node);
    if (!server.connect(there)) return 0;
    server.property(object_queue, "Q", "Q_SERVERS");
    for (const NoticeReader& reader : readNoticeFile(server, 1))
        tellReader(server, reader, nullptr, "text");
    if (const auto job = takeJob(server, 1)) {
        for (uint32_t offset = 0; askForPiece(server, *job, offset);) {
            const auto piece = takePiece(server, *job, offset);
            if (!piece || piece->empty()) break;
            offset += uint32_t(piece->size());
        }
    }
    return 0;
}
