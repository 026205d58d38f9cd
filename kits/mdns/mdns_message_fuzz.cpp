// Whatever comes from the network, in an hour of it: a byte says how much time passes and from where the next datagram is.

#include "kits/mdns/responder.h"

#include <cstdlib>

namespace {

struct Nowhere : mdns::Platform {
    uint32_t seed = 1;
    void mDNSPlatformSendUDP(mdns::Family, const mdns::Peer*, std::string_view message) override {
        if (!mdns::readMessage({reinterpret_cast<const uint8_t*>(message.data()), message.size()})) abort();
    }
    uint32_t mDNSPlatformRandomSeed() override { return seed++; }
};

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Nowhere platform;
    mdns::Responder responder(platform);
    mdns::Presence presence{.host = "p",
                            .addresses = {"\x0A\1\1\1"},
                            .name = "P",
                            .services = {{.type = "_ipp._tcp", .port = 631, .texts = {}}}};
    uint64_t now = 1000;
    responder.start(now, {.ipv4 = true, .ipv6 = true});
    responder.present(now, presence);
    while (size > 3) {
        now += data[0] * 10;
        responder.mDNS_Execute(now);
        const size_t length = std::min<size_t>(size - 3, data[1] * 4);
        const mdns::Peer from{.family = data[2] & 1 ? mdns::ipv6 : mdns::ipv4,
                              .port = static_cast<uint16_t>(data[2] & 2 ? 4000 : mdns::port)};
        responder.receive(now, from, {data + 3, length});
        if (const auto lost = responder.lostName()) {
            (lost->is_host ? presence.host : presence.name) =
                lost->is_host ? mdns::nextHostName(lost->name) : mdns::nextServiceName(lost->name);
            responder.present(now, presence);
        }
        data += 3 + length;
        size -= 3 + length;
    }
    responder.stop();
    return 0;
}
