// Whatever stations send, to a node with all that listens on it. The input is a series of frames, each behind two bytes: its length,
// and for whom it is.

#include "net/appletalk/pap.h"
#include "net/appletalk/zones.h"

#include <algorithm>

namespace vireo {
namespace {

struct FuzzOwner final : AtalkLink, PapOwner {
    Station station() const override { return {2, 0, 0, 0, 0, 3}; }
    void send(const Station&, AtalkProtocol, std::span<const uint8_t>) override {}
    void hear(const Station&, bool) override {}

    std::string status() override { return "status: idle"; }
    bool isFree() override { return true; }
    bool opened(const AtalkAddress&) override { return true; }
    void received(std::span<const uint8_t>, bool) override {}
    void closed(bool) override {}
};

} // namespace
} // namespace vireo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    std::span<const uint8_t> input(data, size);
    FuzzOwner owner;
    Timers timers;
    AtalkNode node(timers, owner);
    AtalkNames names(timers, node);
    AtalkZones zones(timers, owner, node);
    PapServer printer(timers, node, owner);
    node.onRouter = [&] { zones.askRouter(); };
    node.onNoRouter = [&] { zones.forget(); };
    zones.onSettled = [&] { names.setZone(zones.zone()); };
    zones.onList = [](auto) {};
    zones.onChosen = [&](const std::string& zone) { zones.choose(zone); };
    names.setName("Printer");
    names.add("LaserWriter", printer.socket());
    node.start(10, 4);
    uint64_t now = 0;
    timers.advance(now += 5000);
    names.find("Printer", [](bool) {});
    while (input.size() > 2) {
        const size_t length = std::min<size_t>(input[0] * 3, input.size() - 2);
        const uint8_t kind = input[1];
        const auto bytes = input.subspan(2, length);
        constexpr Station sender = {2, 0, 0, 0, 0, 9};
        if (kind % 8 == 0) {
            node.onFrame(AtalkProtocol::addresses, bytes, sender);
        } else { // one that reaches a socket, so that not all is spent on its header
            constexpr uint8_t sockets[] = {1, 2, 4, 6, 0x80, 0x81, 0x82, 0x9C, 0x9E};
            AtalkDatagram datagram{.from = {10, 9, 0x85},
                                   .to = node.address(sockets[kind / 8 % sizeof sockets])};
            datagram.type = kind / 8 % 4 == 3 ? atalk_zone_changes : static_cast<uint8_t>(kind % 8);
            datagram.data = bytes.first(std::min<size_t>(bytes.size(), longest_atalk_data));
            node.onFrame(AtalkProtocol::datagrams, datagram.bytes(), sender);
            node.onFrame(AtalkProtocol::datagrams, bytes, sender);
        }
        printer.read();
        if (printer.canWrite()) printer.write(bytes.first(std::min(bytes.size(), PapServer::longest_answer)));
        timers.advance(now += kind * 100u);
        input = input.subspan(2 + length);
    }
    return 0;
}
