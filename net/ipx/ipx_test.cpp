#include "datastore/nm.h"
#include "net/ipx/ipx.h"
#include "net/ipx/spx.h"
#include "net/stack/boot_record.h"
#include "platform/errors.h"
#include "platform/task.h"
#include "settings/netware.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <cstring>
#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr uint32_t network = 0x78563412; // in network order: 12 34 56 78
constexpr uint8_t other[6] = {2, 0, 0, 0, 0, 9};

// The start of an IPX frame of each type, between the addresses and the packet.
Bytes linkHeader(int frame_type, size_t length) {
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

TEST_F(IpxTest, EachFrameTypeIsANetworkOfItsOwn) {
    const int diagnostics = openSocket(ipx_socket_diagnostics);
    for (const int type : {ipx_802_2, ipx_802_3, ipx_snap, ipx_ethernet_ii}) {
        sockaddr_nw own{.snw_frame_type = uint8_t(type)};
        send(type, packet(ipx_socket_diagnostics, {0}, port.address), port.address);
        EXPECT_EQ(ioctl(diagnostics, ipx_get_address, &own), 0);
        EXPECT_EQ(own.snw_network, 0u) << "our own packet teaches nothing";
        send(type, packet(0x4444, {0}));
        ioctl(diagnostics, ipx_get_address, &own);
        EXPECT_EQ(own.snw_network, 0u) << "neither does one for anybody's socket";

        const uint32_t number = network + uint32_t(type);
        send(type, packet(ipx_socket_diagnostics, {1, 2, 3}, other, number));
        ioctl(diagnostics, ipx_get_address, &own);
        EXPECT_EQ(own.snw_network, number);
        char data[100];
        sockaddr_nw from;
        int length = sizeof from;
        ASSERT_EQ(recvfrom(diagnostics, data, sizeof data, message_no_wait, reinterpret_cast<sockaddr*>(&from),
                           &length),
                  3);
        EXPECT_EQ(from.snw_frame_type, type);

        ASSERT_EQ(sendto(diagnostics, "answer", 6, 0, reinterpret_cast<sockaddr*>(&from), length), 6);
        const Bytes answer = peer.receive(100), start = linkHeader(type, sizeof(IpxHeader) + 6);
        ASSERT_GE(answer.size(), 12 + start.size() + sizeof(IpxHeader) + 6);
        EXPECT_EQ(Bytes(answer.begin() + 12, answer.begin() + 12 + long(start.size())), start)
            << "frame type " << type;
        IpxHeader header;
        std::memcpy(static_cast<void*>(&header), answer.data() + 12 + start.size(), sizeof header);
        EXPECT_EQ(header.checksum, 0xFFFF);
        EXPECT_EQ(swap16(header.length), sizeof header + 6);
        EXPECT_EQ(header.to.network, number);
        EXPECT_EQ(header.from.network, number);
        EXPECT_EQ(swap16(header.from.socket), ipx_socket_diagnostics);
    }
    taskDelay(10);
    EXPECT_EQ(key_ipx_state.get(), ipx_known);
    ioctl(diagnostics, ipx_set_frame_types, intptr_t{ipx_no_frames});
    taskDelay(10);
    EXPECT_EQ(key_ipx_state.get(), ipx_off);
    send(ipx_802_2, packet(ipx_socket_diagnostics, {1}, other, network + ipx_802_2));
    char data;
    EXPECT_EQ(recv(diagnostics, &data, 1, message_no_wait), -1);
}

TEST_F(IpxTest, WhatMakesNoSenseIsDropped) {
    const int diagnostics = openSocket(ipx_socket_diagnostics);
    send(ipx_802_2, packet(ipx_socket_diagnostics, {1}));
    char data[2000];
    EXPECT_EQ(recv(diagnostics, data, sizeof data, message_no_wait), 1);
    const Bytes good = packet(ipx_socket_diagnostics, {1});
    for (const uint16_t length : {0, 29, 32, 1400, 65535}) {
        Bytes bad = good;
        storeBig16(bad.data() + 2, length);
        bad.resize(31);
        peer.send(Bytes(6, 0xFF) + Bytes(other, other + 6) + linkHeader(ipx_802_2, 31) + bad);
        taskDelay(2);
        EXPECT_EQ(recv(diagnostics, data, sizeof data, message_no_wait), -1) << length;
    }
    send(ipx_802_2, packet(ipx_socket_diagnostics, {1}, other, network + 1));
    EXPECT_EQ(recv(diagnostics, data, sizeof data, message_no_wait), -1) << "for another network";

    const auto refusal = [](uint16_t number) {
        const sockaddr_nw here{.snw_socket = swap16(number)};
        return bind(socket(family_ipx, socket_datagram, 0), &here) == 0 ? 0 : errno;
    };
    EXPECT_EQ(refusal(0x4123), error_address_in_use);
    EXPECT_EQ(refusal(ipx_socket_diagnostics), error_address_in_use);
    EXPECT_EQ(refusal(0), 0);
    const sockaddr_nw far{.snw_network = network + 5, .snw_socket = 1, .snw_frame_type = ipx_802_2};
    EXPECT_EQ(sendto(diagnostics, "x", 1, 0, reinterpret_cast<const sockaddr*>(&far), sizeof far), -1);
    EXPECT_EQ(errno, error_no_route);
}

TEST_F(IpxTest, RoutersShowTheWay) {
    const int descriptor = openSocket(ipx_socket_diagnostics);
    send(ipx_802_2, packet(ipx_socket_diagnostics, {1}));
    const sockaddr_nw far{.snw_network = 0x01020304,
                          .snw_node = {1, 1, 1, 1, 1, 1},
                          .snw_socket = 1,
                          .snw_frame_type = ipx_802_2};
    const auto reach = [&] {
        return sendto(descriptor, "x", 1, 0, reinterpret_cast<const sockaddr*>(&far), sizeof far) == 1;
    };
    EXPECT_FALSE(reach());
    const Bytes question = peer.receive(100);
    ASSERT_GT(question.size(), 57u);
    EXPECT_EQ(loadLittle32(question.data() + 17 + 30 + 2), far.snw_network);
    send(ipx_802_2, packet(ipx_socket_rip, {0, 2, 4, 3, 2, 1, 0, 1, 0, 2}));
    while (!peer.receive(1).empty()) { // questions in the other frame types
    }
    ASSERT_TRUE(reach());
    const Bytes sent = peer.receive(100);
    EXPECT_EQ(Bytes(sent.begin(), sent.begin() + 6), Bytes(other, other + 6)) << "by the router";
    EXPECT_EQ(Bytes(sent.begin() + 17 + 10, sent.begin() + 17 + 16), Bytes(6, 1)) << "to the station";
    taskDelay(200 * sysClkRateGet());
    while (!peer.receive(1).empty()) {
    }
    EXPECT_FALSE(reach()) << "no router has spoken of it for three minutes";
}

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

TEST_F(SpxTest, PacketsArriveWholeOnceAndInOrder) {
    for (const int loss : {0, 7}) {
        lost = loss;
        const auto [client, server] = connection(uint16_t(0x400C + loss));
        ASSERT_GE(server, 0);
        constexpr int count = 100;
        taskSpawn("sender", 70, 0, 0x8000, [client = client] {
            char data[spx_largest_data] = {};
            for (int i = 1; i <= count; ++i) {
                data[0] = char(i);
                vireo::send(client, data, i * 5, 0);
            }
            close(client);
        });
        char data[1000];
        int received = 0;
        for (int length; (length = recv(server, data, sizeof data, 0)) > 0;) {
            ++received;
            ASSERT_EQ(length, received * 5);
            ASSERT_EQ(data[0], char(received));
        }
        EXPECT_EQ(received, count) << "with a loss of one in " << loss;
        close(server);
    }
}

TEST_F(SpxTest, ASilentPeerIsGivenUp) {
    const auto [client, server] = connection(0x400C);
    lost = 1; // everything
    EXPECT_EQ(vireo::send(client, "x", 1, 0), 1);
    char data;
    EXPECT_EQ(recv(client, &data, 1, 0), -1);
    EXPECT_EQ(errno, error_timed_out);
    const sockaddr_nw nobody{.snw_network = network, .snw_socket = 0x1111, .snw_frame_type = ipx_ethernet_ii};
    EXPECT_EQ(connect(socket(family_ipx, socket_sequenced, 5), &nobody), -1);
    close(server);
}

} // namespace
} // namespace vireo
