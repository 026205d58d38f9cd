// An Ethernet driver under whatever can happen to it: frames of any size with any error bits, senders without manners, requests,
// groups, and a hand that plays with the cable. Each four bytes of the input are an action, an argument and a length. Whatever
// comes, no cluster may get lost, and the port must work again after a restart.
//
// CARD=rtl in the environment chooses the RTL8139C+ in place of the UMAC controller.

#include "board/ethernet/rtl8139.h"
#include "board/ethernet/test_wire.h"
#include "board/ethernet/umac.h"
#include "net/drivers/mux.h"
#include "net/drivers/rtl_control.h"
#include "net/drivers/rtl_driver.h"
#include "net/drivers/umac_control.h"
#include "net/drivers/umac_driver.h"
#include "tests/support/end_of_tests.h"
#include "tests/support/network/real_port.h"

#include <cassert>
#include <csignal>
#include <cstdlib>
#include <cstring>

namespace vireo {
namespace {

constexpr uint16_t test_type = 0x88B5;
constexpr int one_second = 100;

ethernet::Jack* jack;
ethernet::TestWire::Peer* peer;
PortControl* port;
ClusterPool* pool;
int clusters_at_rest;
uint32_t errors = 0; // of the frames that come and go now

ethernet::Jack& plugRtl() {
    auto* card = new ethernet::Rtl8139(5);
    card->disturb_receiving = [](auto) { return errors; };
    card->disturb_sending = [] { return errors & 0x00FF0000; };
    kernel::plugPciDevice(*card);
    return card->jack;
}

ethernet::Jack& plugUmac() {
    auto* card = new ethernet::Umac(5);
    card->disturb_receiving = [](auto) { return static_cast<uint16_t>(errors & 0x7FFF); };
    card->disturb_sending = [] { return static_cast<uint16_t>(errors & 0x7FFF); };
    kernel::plugPciDevice(*card);
    return card->jack;
}

void listen() {
    while (!peer->receive(0).empty()) {
    }
}

void comeToRest() {
    errors = 0;
    jack->plug(true);
    port->task.queue(PortTask::restart);
    for (int second = 0; second < 40; ++second) {
        listen();
        taskDelay(one_second);
    }
}

std::vector<uint8_t> frameOf(size_t length, uint8_t argument, bool from_card) {
    std::vector<uint8_t> frame(length, argument);
    if (length < ethernet_header) return frame;
    std::memcpy(frame.data() + (from_card ? mac_length : 0), port->station_address, mac_length);
    if (argument & 1) storeBig16(&frame[12], test_type);
    return frame;
}

void act(uint8_t action, uint8_t argument, size_t length) {
    switch (action % 8) {
    case 0:
    case 1:
        return peer->send(frameOf(length, argument, false));
    case 2:
    case 3: {
        Packet* packet = packetFrom(frameOf(length, argument, true).data(), static_cast<int>(length));
        if (port->functions->send(port, packet) == end_busy) m_freem(packet);
        return;
    }
    case 4:
        errors = static_cast<uint32_t>(length) << argument % 24;
        return;
    case 5:
        return jack->plug(argument & 1);
    case 6: {
        const MacAddress group = {1, 0, 0x5E, argument, 0, 1};
        length & 1 ? port->functions->multicastAdd(port, group) : port->functions->multicastDelete(port, group);
        return;
    }
    case 7: {
        constexpr int requests[] = {end_open_port, end_close_port, end_set_media, end_restart_address,
                                    end_loop_back};
        port->functions->ioctl(port, requests[argument % std::size(requests)], static_cast<intptr_t>(length));
        return;
    }
    }
}

} // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping});
    for (const int signal : {SIGABRT, SIGSEGV, SIGBUS, SIGFPE, SIGILL})
        std::signal(signal, SIG_DFL); // the fuzzer catches them itself, to keep the input
    startNetwork();

    const char* card = std::getenv("CARD");
    const bool is_rtl = card && !std::strcmp(card, "rtl");
    jack = is_rtl ? &plugRtl() : &plugUmac();
    peer = new ethernet::TestWire::Peer(*new ethernet::TestWire(*jack));
    port = static_cast<PortControl*>(muxDevLoad(0, is_rtl ? sysRtlEndLoad : sysUmacEndLoad, "", true, nullptr));
    pool = is_rtl ? static_cast<RtlDriver*>(port)->pool : static_cast<UmacDriver*>(port)->pool;
    muxDevStart(port);
    const auto take = [](void*, int, Packet* packet, const LinkHeader&) { return m_freem(packet), true; };
    muxBind(port->name, 0, {.name = "sink", .type = test_type, .receive = take});
    comeToRest();
    clusters_at_rest = pool->available();
    endAsTestsDo();
    return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    constexpr uint8_t waits = 0x40;
    for (; size >= 4; data += 4, size -= 4) {
        act(data[0], data[1], loadLittle16(data + 2) % (ethernet::largest_frame + 1));
        if (data[0] & waits) taskDelay(1);
    }
    comeToRest();
    const uint32_t before = port->statistics.in_packets;
    peer->send(frameOf(100, 1, false));
    taskDelay(1);
    assert(port->statistics.in_packets == before + 1);
    assert(pool->available() == clusters_at_rest);
    return 0;
}

} // namespace vireo
