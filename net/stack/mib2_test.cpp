#include "net/stack/mib2.h"

#include "net/sockets/socket.h"
#include "net/stack/interface.h"
#include "platform/task.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

struct Mib2Test : testing::Test {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    ethernet::TestWire::Peer peer{wire};
};

TEST_F(Mib2Test, TablesAreWalkedInTheirOrder) {
    const int listener = socket(family_ipv4, socket_stream, 0), client = socket(family_ipv4, socket_stream, 0);
    const sockaddr_in there = ipv4Address(loopback_ipv4, 80);
    bind(listener, &there);
    listen(listener, 1);
    connect(client, &there);
    M2TcpConnEntry connection;
    std::vector<uint32_t> states;
    while (m2TcpConnEntryGet(M2Search::next, &connection) == 0)
        states.push_back(connection.state);
    EXPECT_EQ(states, (std::vector<uint32_t>{2, 5, 5})) << "a listener and both ends";
    EXPECT_EQ(m2TcpGroupInfoGet()[tcp_current_connections], 2u);
    connection.state = tcp_delete_connection;
    EXPECT_EQ(m2TcpConnEntrySet(connection), 0);
    EXPECT_EQ(m2TcpConnEntryGet(M2Search::exact, &connection), -1);

    InterfaceMib interface;
    EXPECT_EQ(m2IfTblEntryGet(M2Search::next, &interface), 0);
    EXPECT_EQ(interface.type, uint32_t(interface_loopback));
    EXPECT_EQ(m2IfTblEntryGet(M2Search::next, &interface), 0);
    EXPECT_EQ(interface.type, uint32_t(interface_ethernet));
    EXPECT_EQ(m2IfTblEntryGet(M2Search::next, &interface), -1);
}

TEST_F(Mib2Test, RoutesAndNeighboursCanBeReadAndChanged) {
    EXPECT_EQ(m2IpRouteTblEntrySet({.next_hop = peer_address, .type = 4}), 0);
    M2IpRouteEntry route;
    EXPECT_EQ(m2IpRouteTblEntryGet(M2Search::exact, &route), 0);
    EXPECT_EQ(route.next_hop, peer_address) << "the default route";
    EXPECT_EQ(m2IpRouteTblEntryGet(M2Search::next, &route), 0);
    EXPECT_EQ(route.destination, ipv4(10, 1, 2, 0));

    peer.send(ethernetFrame(
        0x0806, {0, 1, 8, 0, 6, 4, 0, 1, 2, 0, 0, 0, 0, 9, 10, 1, 2, 9, 0, 0, 0, 0, 0, 0, 10, 1, 2, 3}));
    taskDelay(1);
    M2IpAtransEntry neighbour;
    EXPECT_EQ(m2IpAtransTblEntryGet(M2Search::next, &neighbour), 0);
    EXPECT_EQ(neighbour.address, peer_address);
    EXPECT_EQ(neighbour.station[5], 9);
    arpFlush();
    neighbour = {};
    EXPECT_EQ(m2IpAtransTblEntryGet(M2Search::next, &neighbour), -1);
}

} // namespace
} // namespace vireo
