#pragma once

// For tests of services that talk to servers by UDP: a card with its settings and an address, on a wire where one host has every
// other address. What the card says is kept, and a test may answer it.

#include "datastore/nm.h"
#include "net/ipconfig/datagram.h"
#include "settings/printer.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/ip_manager.h"

#include <functional>
#include <gtest/gtest.h>
#include <utility>

namespace vireo {

struct ServerLan : testing::Test {
    struct Datagram {
        uint32_t to;
        uint16_t port;
        std::string data;
    };
    std::function<std::string(const Datagram&)> answer = [](const Datagram&) { return ""; }; // "": none

    void SetUp() override {
        nmInit();
        dmInit(1, dm_mode_no_writer);
        TransactionManagerInit();
        ASSERT_EQ(prepareIpManager("test"), 0);
        dmKeepUint32(key_link_state, link_ready);
        key_ip_address.set(test_address);
        key_subnet_mask.set(test_mask);
        key_method_in_effect.set(method_dhcp);
        key_host_name.set("first");
        loamKeyTcpConfigTCPIPState.set(true);
        taskSpawn("lan", 60, 0, 0, [this] { run(); });
    }

    void plugCable(bool in) {
        port_.jack.plug(in);
        dmSetUint32(key_interface_state, in ? interface_up : interface_down);
    }

    // What the card has said since the last call, and says within these seconds
    std::vector<Datagram> heard(int seconds) {
        taskDelay(seconds * sysClkRateGet());
        return std::exchange(heard_, {});
    }

private:
    void run() {
        for (;;) {
            const Bytes frame = peer_.receive();
            if (frame.size() < 42) continue;
            if (loadBig16(&frame[12]) == 0x0806) answerArp(frame);
            if (loadBig16(&frame[12]) == 0x0800 && frame[23] == 17) take(frame);
        }
    }
    void answerArp(const Bytes& frame) {
        Bytes reply(frame.begin() + 14, frame.begin() + 42);
        reply[7] = 2;
        std::copy_n(&frame[22], 10, &reply[18]);
        std::copy_n(peer_station.begin(), mac_length, &reply[8]);
        std::copy_n(&frame[38], 4, &reply[14]);
        peer_.send(ethernetFrame(0x0806, reply));
    }
    void take(const Bytes& frame) {
        const Datagram datagram{
            .to = loadLittle32(&frame[30]),
            .port = loadBig16(&frame[36]),
            .data = std::string(frame.begin() + 42, frame.begin() + 14 + loadBig16(&frame[16]))};
        heard_.push_back(datagram);
        const std::string reply = answer(datagram);
        if (reply.empty()) return;
        const std::span bytes(reinterpret_cast<const uint8_t*>(reply.data()), reply.size());
        peer_.send(ethernetFrame(
            0x0800, udpDatagram(datagram.to, test_address, datagram.port, loadBig16(&frame[34]), bytes)));
    }

    WirePort& port_ = WirePort::start();
    ethernet::TestWire wire_{port_.jack};
    ethernet::TestWire::Peer peer_{wire_};
    std::vector<Datagram> heard_;
};

} // namespace vireo
