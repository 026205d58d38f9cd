#include "net/ipx/test_ipx.h"

#include "platform/errors.h"

namespace vireo {
namespace {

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
