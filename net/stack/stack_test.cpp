#include "net/sockets/socket.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace vireo {
namespace {

using Bytes = std::vector<uint8_t>;

struct StackTest : testing::Test {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    ethernet::TestWire::Peer peer{wire};
};

} // namespace

TEST_F(StackTest, AnswersArpForItsAddress) {
    Bytes request(60);
    const Bytes start = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 2, 0,  0, 0, 0, 9, 8, 6, 0, 1, 8, 0,  6, 4, 0,
                         1,    2,    0,    0,    0,    0,    9, 10, 1, 2, 9, 0, 0, 0, 0, 0, 0, 10, 1, 2, 3};
    std::copy(start.begin(), start.end(), request.begin());
    peer.send(request);
    Bytes reply;
    while (!(reply = peer.receive(100)).empty() && reply[21] != 2) {
    }
    ASSERT_FALSE(reply.empty());
    EXPECT_TRUE(std::equal(test_station, test_station + mac_length, reply.begin() + 22));
}

TEST_F(StackTest, ConnectsToItselfByTcp) {
    const int listener = socket(family_ipv4, socket_stream, 0);
    const sockaddr_in here = ipv4Address(any_ipv4, 9100);
    ASSERT_EQ(bind(listener, &here), 0);
    ASSERT_EQ(listen(listener, 5), 0);
    const int client = socket(family_ipv4, socket_stream, 0);
    const sockaddr_in there = ipv4Address(loopback_ipv4, 9100);
    ASSERT_EQ(connect(client, &there), 0) << errno;
    sockaddr_in from;
    int length = sizeof from;
    const int server = accept(listener, reinterpret_cast<sockaddr*>(&from), &length);
    ASSERT_GE(server, 0);
    EXPECT_EQ(from.sin_addr, loopback_ipv4);
    EXPECT_EQ(send(client, "hello", 5, 0), 5);
    char text[10] = "";
    EXPECT_EQ(recv(server, text, sizeof text, 0), 5);
    EXPECT_STREQ(text, "hello");
    EXPECT_EQ(close(client), 0);
    EXPECT_EQ(recv(server, text, sizeof text, 0), 0);
    EXPECT_EQ(close(server), 0);
    EXPECT_EQ(close(listener), 0);
}

} // namespace vireo
