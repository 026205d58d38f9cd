#pragma once

// A wire with another station on it, for tests of what speaks IPX.

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "net/ipx/ipx.h"
#include "net/ipx/spx.h"
#include "net/stack/boot_record.h"
#include "platform/task.h"
#include "settings/netware.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>

namespace vireo {

inline constexpr uint32_t network = 0x78563412; // in network order: 12 34 56 78
inline constexpr uint8_t other[6] = {2, 0, 0, 0, 0, 9};

// The start of an IPX frame of each type, between the addresses and the packet.
inline Bytes linkHeader(int frame_type, size_t length) {
    const Bytes size = {uint8_t(length >> 8), uint8_t(length)};
    switch (frame_type) {
    case ipx_ethernet_ii:
        return {0x81, 0x37};
    case ipx_snap:
        return Bytes{uint8_t((length + 8) >> 8), uint8_t(length + 8)} +
               Bytes{0xAA, 0xAA, 3, 0, 0, 0, 0x81, 0x37};
    case ipx_802_2:
        return Bytes{uint8_t((length + 3) >> 8), uint8_t(length + 3)} + Bytes{0xE0, 0xE0, 3};
    default:
        return size;
    }
}

struct IpxTest : testing::Test {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    ethernet::TestWire::Peer peer{wire};

    void SetUp() override {
        nmInit();
        dmInit(0, dm_mode_no_writer);
        std::strcpy(sysBootParams.device, "test");
        sysBootParams.unit = 0;
        ASSERT_EQ(ipxStartup(), 0);
    }

    static Bytes packet(uint16_t socket, const Bytes& data, const uint8_t* from = other,
                        uint32_t to_network = network) {
        IpxHeader header{.length = swap16(uint16_t(sizeof(IpxHeader) + data.size())), .type = ipx_exchange};
        header.to.network = header.from.network = to_network;
        std::memset(header.to.node, 0xFF, sizeof header.to.node);
        std::memcpy(header.from.node, from, sizeof header.from.node);
        header.to.socket = swap16(socket);
        header.from.socket = swap16(0x4003);
        const auto* bytes = reinterpret_cast<const uint8_t*>(&header);
        return Bytes(bytes, bytes + sizeof header) + data;
    }
    void send(int frame_type, const Bytes& ipx, const uint8_t* from = other) {
        Bytes frame = Bytes(6, 0xFF) + Bytes(from, from + 6) + linkHeader(frame_type, ipx.size()) + ipx;
        frame.resize(std::max<size_t>(frame.size(), 60));
        peer.send(frame);
        taskDelay(2);
    }
    static int openSocket(uint16_t number) {
        const int descriptor = socket(family_ipx, socket_datagram, 0);
        const sockaddr_nw here{.snw_socket = swap16(number)};
        EXPECT_EQ(bind(descriptor, &here), 0);
        return descriptor;
    }
};

// A station that gives the card back what it sends, as if it came from there: so the card talks with itself.
struct SpxTest : IpxTest {
    int lost = 0; // one frame in so many

    void SetUp() override {
        IpxTest::SetUp();
        const int teacher = openSocket(ipx_socket_diagnostics);
        send(ipx_ethernet_ii, packet(ipx_socket_diagnostics, {1}));
        close(teacher);
        taskSpawn("mirror", 60, 0, 0x8000, [this] {
            for (int count = 1;; ++count) {
                Bytes frame = peer.receive();
                if (frame.size() < 44 || (lost && count % lost == 0)) continue;
                std::swap_ranges(frame.begin(), frame.begin() + 6, frame.begin() + 6);
                std::swap_ranges(frame.begin() + 14 + 10, frame.begin() + 14 + 16, frame.begin() + 14 + 22);
                peer.send(frame);
            }
        });
    }
    // Two ends of a connection.
    std::pair<int, int> connection(uint16_t number) {
        const int listener = socket(family_ipx, socket_sequenced, 5),
                  client = socket(family_ipx, socket_sequenced, 5);
        const sockaddr_nw here{.snw_socket = swap16(number)};
        EXPECT_EQ(bind(listener, &here), 0);
        EXPECT_EQ(listen(listener, 3), 0);
        sockaddr_nw there{
            .snw_network = network, .snw_socket = swap16(number), .snw_frame_type = ipx_ethernet_ii};
        std::memcpy(there.snw_node, other, sizeof other);
        EXPECT_EQ(connect(client, &there), 0) << errno;
        const int server = accept(listener, nullptr, nullptr);
        close(listener);
        return {client, server};
    }
};

} // namespace vireo
