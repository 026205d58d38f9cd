#include "net/sockets/mac_socket.h"

#include "net/drivers/mux.h"
#include "net/sockets/socket.h"
#include "platform/errors.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>

namespace vireo {
namespace {

using Bytes = std::vector<uint8_t>;

const Bytes station(test_station, test_station + mac_length);
const Bytes other = {2, 0, 0, 0, 0, 9};
constexpr uint16_t eapol = 0x888E;

struct MacSocketTest : testing::Test {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    ethernet::TestWire::Peer peer{wire};
    const int descriptor = netmac_init() == 0 ? socket(family_mac, socket_datagram, 0) : -1;

    static sockaddr_mac to(uint16_t type, uint8_t sap = 0) {
        sockaddr_mac address{.smac_type = swap16(type), .smac_sap = sap};
        std::copy(other.begin(), other.end(), address.smac_addr);
        return address;
    }
    int sendTo(const sockaddr_mac& address, const char* text) {
        return sendto(descriptor, text, int(std::strlen(text)), 0, reinterpret_cast<const sockaddr*>(&address),
                      sizeof address);
    }
    static Bytes frame(const Bytes& from, const Bytes& rest) {
        Bytes result = station;
        result.insert(result.end(), from.begin(), from.end());
        result.insert(result.end(), rest.begin(), rest.end());
        result.resize(std::max<size_t>(result.size(), ethernet::smallest_frame));
        return result;
    }
};

TEST_F(MacSocketTest, SendsTheFrameThatTheAddressAsksFor) {
    struct Case {
        sockaddr_mac bound, destination;
        Bytes behind_addresses;
    };
    for (const Case& it :
         {Case{to(eapol), to(eapol), {0x88, 0x8E, 'h', 'i'}},
          {to(0x8137, 0xAA), to(0x8137, 0xAA), {0, 10, 0xAA, 0xAA, 3, 0, 0, 0, 0x81, 0x37, 'h', 'i'}},
          {to(0, 0xF0), to(0, 0xE0), {0, 5, 0xE0, 0xF0, 3, 'h', 'i'}}}) {
        const int own = socket(family_mac, socket_datagram, 0);
        ASSERT_EQ(bind(own, &it.bound), 0) << errno;
        EXPECT_EQ(
            sendto(own, "hi", 2, 0, reinterpret_cast<const sockaddr*>(&it.destination), sizeof it.destination),
            2);
        const Bytes sent = peer.receive(100);
        ASSERT_GE(sent.size(), 60u);
        EXPECT_TRUE(std::equal(other.begin(), other.end(), sent.begin()));
        EXPECT_TRUE(std::equal(station.begin(), station.end(), sent.begin() + 6));
        EXPECT_TRUE(std::equal(it.behind_addresses.begin(), it.behind_addresses.end(), sent.begin() + 12));
        EXPECT_EQ(close(own), 0);
    }
}

TEST_F(MacSocketTest, ReceivesItsTypeWithTheSendersAddress) {
    const sockaddr_mac own = to(eapol);
    ASSERT_EQ(bind(descriptor, &own), 0);
    peer.send(frame(other, {0x88, 0x8E, 1, 2, 3}));
    uint8_t data[100];
    sockaddr_mac from;
    int length = sizeof from;
    EXPECT_EQ(recvfrom(descriptor, data, sizeof data, 0, reinterpret_cast<sockaddr*>(&from), &length), 46);
    EXPECT_EQ(data[2], 3);
    EXPECT_TRUE(std::equal(other.begin(), other.end(), from.smac_addr));
    EXPECT_EQ(from.smac_type, swap16(eapol));
}

TEST_F(MacSocketTest, CutsThePaddingOfFramesThatNameTheirLength) {
    const sockaddr_mac own{};
    ASSERT_EQ(bind(descriptor, &own), 0);
    sockaddr_mac bound;
    int length = sizeof bound;
    ASSERT_EQ(getsockname(descriptor, reinterpret_cast<sockaddr*>(&bound), &length), 0);
    EXPECT_EQ(bound.smac_sap, 2) << "the first free one";
    peer.send(frame(other, {0, 50, 2, 2, 3})); // longer than the frame: dropped
    peer.send(frame(other, {0, 40, 2, 2, 3}));
    uint8_t data[100];
    EXPECT_EQ(recv(descriptor, data, sizeof data, 0), 40);
}

TEST_F(MacSocketTest, RefusesWhatHasNoDestinationOrDoesNotFit) {
    const sockaddr_mac own = to(eapol);
    ASSERT_EQ(bind(descriptor, &own), 0);
    EXPECT_EQ(send(descriptor, "x", 1, 0), -1);
    EXPECT_EQ(errno, error_not_connected);
    EXPECT_EQ(sendTo(to(0x8137), "x"), -1) << "another type than the bound one";
    EXPECT_EQ(errno, error_invalid);
    const std::string largest(1500, 'x'), larger(1501, 'x');
    EXPECT_EQ(sendTo(to(eapol), largest.c_str()), 1500);
    EXPECT_EQ(sendTo(to(eapol), larger.c_str()), -1);
    EXPECT_EQ(errno, error_no_buffers);
    ASSERT_EQ(connect(descriptor, &own), 0);
    EXPECT_EQ(send(descriptor, "x", 1, 0), 1);
    EXPECT_EQ(sendTo(to(eapol), "x"), -1);
    EXPECT_EQ(errno, error_connected);
    EXPECT_EQ(close(descriptor), 0);
    EXPECT_FALSE(muxTypeInUse(&port, eapol));
}

} // namespace
} // namespace vireo
