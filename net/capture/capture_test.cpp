#include "net/capture/capture.h"

#include "net/stack/hooks.h"
#include "net/stack/interface.h"
#include "tests/support/network/wire_port.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>

namespace vireo {
namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint16_t type_ip = 0x0800, type_arp = 0x0806, type_rarp = 0x8035;
constexpr MacAddress everybody = {255, 255, 255, 255, 255, 255}, neighbour = {2, 0, 0, 0, 0, 9};
constexpr int soon = 10;

Bytes frameOf(const uint8_t* destination, uint16_t type, const Bytes& packet) {
    Bytes frame(destination, destination + mac_length);
    frame.insert(frame.end(), neighbour, neighbour + mac_length);
    frame.push_back(static_cast<uint8_t>(type >> 8));
    frame.push_back(static_cast<uint8_t>(type));
    frame.insert(frame.end(), packet.begin(), packet.end());
    frame.resize(std::max<size_t>(frame.size(), 60));
    return frame;
}

bool becomesReadable(int descriptor) {
    fd_set set;
    FD_SET(descriptor, &set);
    const timeval second{1, 0};
    return select(descriptor + 1, &set, nullptr, nullptr, &second) == 1;
}

struct CaptureTest : testing::Test {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    ethernet::TestWire::Peer peer{wire};

    // What the port sent of this type, behind the link header.
    Bytes sent(uint16_t type) {
        for (Bytes frame; !(frame = peer.receive(soon)).empty();)
            if (loadBig16(&frame[12]) == type) return frame;
        return {};
    }
    void TearDown() override { ztFirewallEnabled = 0; }
};

bool nothingPasses(const Packet*) {
    return false;
}

TEST_F(CaptureTest, GivesTheFramesThatPassTheFilterOneByOne) {
    VxwDevice* device = vxwCreateBpfDevice("/bpf/test", 0, -1);
    const int frames = open("/bpf/test0", open_read_only);
    ASSERT_GE(frames, 0);
    EXPECT_EQ(open("/bpf/test0", open_read_only), -1) << "there is one unit";
    EXPECT_EQ(ioctl(frames, capture_attach, "test7"), -1);
    EXPECT_EQ(ioctl(frames, capture_attach, test_interface), 0);
    const CaptureFilter only_arp = [](const uint8_t* frame, int) { return frame[13] == 6 ? 20 : 0; };
    EXPECT_EQ(ioctl(frames, capture_filter, &only_arp), 0);

    peer.send(frameOf(everybody, type_ip, Bytes(40)));
    EXPECT_FALSE(becomesReadable(frames));
    Bytes arp(46);
    arp[0] = 1;
    peer.send(frameOf(everybody, type_arp, arp));
    arp[0] = 2;
    peer.send(frameOf(everybody, type_arp, arp));
    for (const int number : {1, 2}) {
        ASSERT_TRUE(becomesReadable(frames));
        uint8_t record[bpfBufSize];
        const int length = read(frames, record, sizeof record);
        EXPECT_EQ(length, capture_header_size + 20);
        const CapturedFrame frame(record, length);
        EXPECT_EQ(frame.type, type_arp);
        EXPECT_EQ(frame.length, 6);
        EXPECT_EQ(frame.packet, record + 44);
        EXPECT_EQ(frame.packet[0], number);
        CaptureHeader header;
        std::memcpy(&header, record, sizeof header);
        EXPECT_EQ(header.length, 60u);
    }
    peer.send(frameOf(everybody, type_arp, arp));
    taskDelay(1);
    EXPECT_EQ(ioctl(frames, capture_flush), 0);
    EXPECT_FALSE(becomesReadable(frames));
    EXPECT_EQ(close(frames), 0);
    peer.send(frameOf(everybody, type_arp, arp));
    taskDelay(1);
    vxwDeleteBpfDevice(device);
}

TEST_F(CaptureTest, TheFirewallKeepsDatagramsFromItButNotArp) {
    vxwCreateBpfDevice("/bpf/test", 1, 0);
    const int frames = open("/bpf/test0", open_read_only);
    ASSERT_EQ(ioctl(frames, capture_attach, test_interface), 0);
    setFirewallHooks({.ipv4In = nothingPasses});
    ztFirewallEnabled = 1;
    peer.send(frameOf(everybody, type_ip, Bytes(40)));
    peer.send(frameOf(everybody, type_arp, Bytes(46)));
    uint8_t record[bpfBufSize];
    ASSERT_TRUE(becomesReadable(frames));
    EXPECT_EQ(CapturedFrame(record, read(frames, record, sizeof record)).type, type_arp);
    EXPECT_FALSE(becomesReadable(frames));
}

// A reader that fetches nothing costs no more than its buffers.
TEST_F(CaptureTest, ForgetsWhatNobodyFetches) {
    vxwCreateBpfDevice("/bpf/test", 1, 1000);
    const int frames = open("/bpf/test0", open_read_only);
    ASSERT_EQ(ioctl(frames, capture_attach, test_interface), 0);
    for (int i = 0; i < 100; ++i)
        peer.send(frameOf(everybody, 0x9000, Bytes(470)));
    taskDelay(1);
    int kept = 0;
    for (uint8_t record[600]; becomesReadable(frames); ++kept)
        EXPECT_EQ(read(frames, record, sizeof record), capture_header_size + 14 + 470);
    EXPECT_EQ(kept, 3);
}

TEST_F(CaptureTest, SendsBootpToEverybodyPastTheStack) {
    vxwCreateBootpBpfDevice("/bpf/bootp");
    const int bootp = open("/bpf/bootp0", open_read_write);
    uint8_t datagram[300] = {};
    const IpHeaderFields fields{datagram, sizeof datagram, 7, 32, 17, any_ipv4, broadcast_ipv4};
    ASSERT_EQ(ioctl(bootp, bootp_build_ip_header, &fields), 0);
    IpHeaderQuestion question{datagram, sizeof datagram, 17};
    EXPECT_EQ(ioctl(bootp, bootp_verify_ip_header, &question), 0);
    question.length = 299;
    EXPECT_EQ(ioctl(bootp, bootp_verify_ip_header, &question), -1);

    const CaptureSend request{test_interface, datagram};
    EXPECT_EQ(write(bootp, &request, sizeof datagram), 0);
    const Bytes frame = sent(type_ip);
    ASSERT_EQ(frame.size(), 314u);
    EXPECT_TRUE(std::equal(everybody, everybody + mac_length, frame.begin()));
    EXPECT_TRUE(std::equal(test_station, test_station + mac_length, frame.begin() + mac_length));
    EXPECT_TRUE(std::equal(datagram, datagram + sizeof datagram, frame.begin() + 14));

    setFirewallHooks({.ipv4Out = nothingPasses});
    ztFirewallEnabled = 1;
    EXPECT_EQ(write(bootp, &request, sizeof datagram), 0);
    EXPECT_TRUE(sent(type_ip).empty());
    ztFirewallEnabled = 0;
    interfaceSetFlags(test_interface, end_running);
    EXPECT_EQ(write(bootp, &request, sizeof datagram), -1);

    BroadcastQuestion address{ipv4(10, 1, 2, 255), test_interface};
    EXPECT_EQ(ioctl(bootp, bootp_is_broadcast, &address), 1);
    address.address = ipv4(10, 1, 2, 254);
    EXPECT_EQ(ioctl(bootp, bootp_is_broadcast, &address), 0);
    address.interface_name = "none0";
    EXPECT_EQ(ioctl(bootp, bootp_is_broadcast, &address), -1);
}

TEST_F(CaptureTest, SendsDhcpAndArp) {
    vxwCreateDhcpBpfDevice("/bpf/dhcpc");
    vxwCreateArpBpfDevice("/bpf/arp");
    const int dhcp = open("/bpf/dhcpc0", open_read_write), arp = open("/bpf/arp0", open_read_write);
    uint8_t datagram[300] = {0x45};
    const sockaddr_in to = ipv4Address(broadcast_ipv4, 67);
    DhcpCaptureSend request{test_interface, reinterpret_cast<const sockaddr*>(&to), datagram, true};
    EXPECT_EQ(write(dhcp, &request, sizeof datagram), 0);
    const Bytes frame = sent(type_ip);
    ASSERT_EQ(frame.size(), 314u);
    EXPECT_TRUE(std::equal(everybody, everybody + mac_length, frame.begin()));
    request.interface_name = "none0";
    EXPECT_EQ(write(dhcp, &request, sizeof datagram), -1);

    const uint8_t probe[28] = {0, 1, 8, 0, 6, 4, 0, 1};
    const CaptureSend question{test_interface, probe};
    EXPECT_EQ(write(arp, &question, sizeof probe), 0);
    const Bytes sent_probe = sent(type_arp);
    ASSERT_EQ(sent_probe.size(), 60u);
    EXPECT_TRUE(std::equal(probe, probe + sizeof probe, sent_probe.begin() + 14));
}

TEST_F(CaptureTest, RarpAsksAndHearsOnlyItsOwnAnswer) {
    VxwDevice* device = vxwCreateRarpDevice(nullptr);
    const int rarp = open("/dev/rarp", open_read_write);
    ASSERT_GE(rarp, 0);
    EXPECT_EQ(open("/dev/rarp", open_read_write), -1);
    EXPECT_EQ(write(rarp, "test0", 5), -1) << "the name has no end";
    EXPECT_EQ(write(rarp, "test0", 6), 0);
    const Bytes request = sent(type_rarp);
    ASSERT_EQ(request.size(), 60u);
    EXPECT_EQ(request[21], 3);
    EXPECT_TRUE(std::equal(test_station, test_station + mac_length, request.begin() + 32));

    const auto reply = [](const uint8_t* target, uint8_t operation, uint8_t last_octet) {
        Bytes packet = {0, 1, 8, 0, 6, 4, 0, operation, 2, 0, 0, 0, 0, 9, 10, 1, 2, 1};
        packet.insert(packet.end(), target, target + mac_length);
        for (const uint8_t octet : {uint8_t{10}, uint8_t{1}, uint8_t{2}, last_octet})
            packet.push_back(octet);
        return frameOf(test_station, type_rarp, packet);
    };
    uint8_t answer_bytes[8];
    EXPECT_EQ(read(rarp, answer_bytes, 8), -1);
    peer.send(reply(neighbour, 4, 50));
    EXPECT_FALSE(becomesReadable(rarp)) << "for another station";
    peer.send(reply(test_station, 3, 50));
    EXPECT_TRUE(becomesReadable(rarp));
    EXPECT_EQ(read(rarp, answer_bytes, 8), -1) << "no reply";
    peer.send(reply(test_station, 4, 50));
    EXPECT_TRUE(becomesReadable(rarp));
    RarpAnswer answer;
    EXPECT_EQ(read(rarp, &answer, sizeof answer), 8);
    EXPECT_EQ(answer.address, ipv4(10, 1, 2, 50));
    EXPECT_EQ(answer.server, ipv4(10, 1, 2, 1));
    EXPECT_EQ(close(rarp), 0);
    EXPECT_GE(open("/dev/rarp", open_read_write), 0);
    vxwDeleteRarpDevice(device);
}

} // namespace
} // namespace vireo
