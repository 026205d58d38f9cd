#include "net/llc/llc.h"
#include "net/llc/test_host.h"
#include "net/sockets/socket.h"
#include "platform/errors.h"
#include "platform/task.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <string>

namespace vireo {
namespace {

constexpr uint8_t print_sap = 0xB4;

// The card with a host on its wire
struct LlcSocketTest : testing::Test {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    LlcHost host{wire, print_sap};
    int control = -1;

    void SetUp() override {
        ASSERT_EQ(llc_Startup(), 0);
        control = socket(family_llc, socket_stream, 0);
        enable(1);
    }
    void enable(int32_t on) {
        LlcRequest request;
        strcpy(request.name, test_interface);
        request.number = on;
        ASSERT_EQ(ioctl(control, llc_set_enabled, &request), 0);
    }
    void run(int ticks) {
        for (const uint64_t end = tick64Get() + uint64_t(ticks); tick64Get() < end;)
            host.live();
    }
    static int bound(int type, uint8_t sap) {
        const int descriptor = socket(family_llc, type, 0);
        const sockaddr_llc here = llcAddress(nullptr, sap);
        int on = 1;
        ioctl(descriptor, fio_no_wait, &on);
        return bind(descriptor, &here) == 0 ? descriptor : -1;
    }
};

} // namespace

TEST_F(LlcSocketTest, AHostConnectsSendsAndHearsAnswers) {
    const int listener = bound(socket_stream, print_sap);
    ASSERT_EQ(listen(listener, 1), 0);
    host.line.call();
    run(50);
    EXPECT_FALSE(host.is_connected) << "nobody has accepted him";
    sockaddr_llc from;
    int length = sizeof from;
    const int connection = accept(listener, reinterpret_cast<sockaddr*>(&from), &length);
    ASSERT_GE(connection, 0);
    EXPECT_TRUE(std::equal(peer_station.begin(), peer_station.end(), from.sllc_station));
    EXPECT_EQ(from.sllc_sap, host.line.own.sap);
    int on = 1;
    ioctl(connection, fio_no_wait, &on);
    run(50);
    ASSERT_TRUE(host.is_connected);

    std::string sent, got;
    char data[3000];
    for (int i = 0; i < 200; ++i) { // the reader sleeps at first
        const std::string piece(1400, char('a' + i % 26));
        if (host.line.sendLength() > 0 && host.line.send({piece.begin(), piece.end()}) == 0) sent += piece;
        run(5);
        for (int count; i > 100 && (count = recv(connection, data, sizeof data, 0)) > 0;)
            got.append(data, size_t(count));
    }
    EXPECT_EQ(vireo::send(connection, "thank you", 9, 0), 9);
    run(500);
    for (int count; (count = recv(connection, data, sizeof data, 0)) > 0; run(50))
        got.append(data, size_t(count));
    EXPECT_GT(sent.size(), 50000u);
    EXPECT_TRUE(got == sent);
    EXPECT_EQ(host.heard, "thank you");
    host.line.disconnect();
    run(50);
    EXPECT_EQ(recv(connection, data, sizeof data, 0), 0);
    EXPECT_EQ(close(connection), 0);
}

// A job that is cut off must not pass for a whole one.
TEST_F(LlcSocketTest, AHostThatVanishesIsToldFromOneThatHangsUp) {
    const int listener = bound(socket_stream, print_sap);
    ASSERT_EQ(listen(listener, 1), 0);
    host.line.call();
    run(50);
    const int connection = accept(listener, nullptr, nullptr);
    ASSERT_GE(connection, 0);
    run(50);
    ASSERT_EQ(host.line.send({'x'}), 0);
    run(50);
    taskDelay(600 * sysClkRateGet()); // nobody answers the card
    char byte;
    EXPECT_EQ(recv(connection, &byte, 1, 0), 1);
    EXPECT_EQ(recv(connection, &byte, 1, 0), -1);
    EXPECT_EQ(errno, error_connection_reset);
}

TEST_F(LlcSocketTest, WhoGivesUpBeforeHeIsAcceptedLeavesNoTrace) {
    const int listener = bound(socket_stream, print_sap);
    ASSERT_EQ(listen(listener, 1), 0);
    for (int i = 0; i < 10; ++i) {
        host.line.call();
        run(50);
        host.line.disconnect();
        run(50);
    }
    EXPECT_EQ(accept(listener, nullptr, nullptr), -1);
    host.line.call();
    run(50);
    EXPECT_GE(accept(listener, nullptr, nullptr), 0);
}

TEST_F(LlcSocketTest, AnswersWhatEveryStationOwes) {
    const int service = bound(socket_datagram, 0xF8);
    ASSERT_GE(service, 0);
    EXPECT_EQ(bound(socket_datagram, 0xF8), -1);
    const Bytes hello = {'h', 'i'}, about = {0x81, 3, 2};
    const struct {
        uint8_t sap, kind;
        Bytes data;
        int answer; // -1: none
    } cases[] = {{0, llc_test, hello, llc_test}, {0xF8, llc_test, hello, llc_test}, {0xF4, llc_test, hello, -1},
                 {0, llc_xid, about, llc_xid},   {0xF8, llc_sabme, {}, llc_dm},     {0xF4, llc_sabme, {}, -1},
                 {0xF8, llc_ui, hello, -1}};
    for (const auto& it : cases) {
        host.frames.clear();
        LlcAddress to = host.line.peer;
        to.sap = it.sap;
        host.send(
            {.from = host.line.own, .to = to, .final = it.kind != llc_ui, .kind = it.kind, .data = it.data});
        run(10);
        EXPECT_EQ(host.frames.empty() ? -1 : host.frames[0].kind, it.answer)
            << int(it.sap) << " " << int(it.kind);
        if (it.kind == llc_test && !host.frames.empty()) {
            EXPECT_EQ(Bytes(host.frames[0].data.begin(), host.frames[0].data.end()), hello);
        }
    }
    char text[10] = "";
    sockaddr_llc from;
    int length = sizeof from;
    EXPECT_EQ(recvfrom(service, text, sizeof text, 0, reinterpret_cast<sockaddr*>(&from), &length), 2);
    EXPECT_EQ(sendto(service, "yes", 3, 0, reinterpret_cast<const sockaddr*>(&from), sizeof from), 3);
    host.frames.clear();
    run(10);
    ASSERT_EQ(host.frames.size(), 1u);
    EXPECT_EQ(host.frames[0].data.size(), 3u);

    enable(0);
    host.send(
        {.from = host.line.own, .to = {.station = host.line.peer.station}, .final = true, .kind = llc_test});
    host.frames.clear();
    run(10);
    EXPECT_TRUE(host.frames.empty());
}

} // namespace vireo
