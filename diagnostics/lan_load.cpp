// Sends frames to a group that the card itself has joined, and looks at what the hardware brings back.

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "diagnostics/embedded_tests.h"
#include "diagnostics/settings.h"
#include "net/sockets/socket.h"
#include "platform/bytes.h"
#include "settings/addresses.h"
#include "settings/diagnostics.h"
#include "settings/dot1x.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace vireo {

namespace {

constexpr int report_no_socket = key_ping_size, report_damaged = key_ping_timeout;

// 802.1X would close the port when its switch falls silent. What it was is remembered over a restart.
void switchDot1xOff() {
    if (dmGetUint32D(key_dot1x_enabled, 0) != 1) return;
    key_saved_dot1x.set(dot1x_switched_off);
    dmSetUint32(key_dot1x_enabled, 0);
}

class LanTest final : public LoadJob {
public:
    LanTest() : LoadJob("tHWJobTask") {}

    std::vector<std::string> statistics() const override {
        return {"LAN HW TEST:", countLine("Number of Packets sent", sent_),
                countLine("Number of Packets received with RTT < 1 second", in_time_),
                countLine("Number of Packets received with RTT > 1 second", late_)};
    }

private:
    static constexpr uint32_t group = ipv4(224, 0, 1, 60);
    static constexpr uint16_t port = 9100;
    static constexpr size_t header_size = 8, length_at = 2, sequence_at = 6;

    void run() override {
        sent_ = in_time_ = late_ = 0;
        switchDot1xOff();
        const int test = openSocket();
        constexpr std::pair<size_t, uint8_t> frames[] = {{512, 0xAA}, {1024, 0x55}, {1460, 0x99}};
        for (size_t next = 0; test >= 0 && !stopping(); next = (next + 1) % std::size(frames)) {
            exchange(test, frames[next].first, frames[next].second);
            randomDelay(25, 75);
        }
        if (test >= 0) close(test);
        restoreDot1x();
    }

    // The stack would give a copy to the group's members itself, whatever the hardware does: not to this socket.
    static int openSocket() {
        const int test = socket(family_ipv4, socket_datagram, 0);
        const sockaddr_in here = ipv4Address(any_ipv4, port);
        const ip_mreq member{group, key_ip_address.get()};
        if (test >= 0 && setsockopt(test, socket_option::level, socket_option::reuse_address, 1) >= 0 &&
            setsockopt(test, socket_option::level, socket_option::reuse_port, 1) >= 0 &&
            setsockopt(test, ip_option::level, ip_option::multicast_time_to_live, 1) >= 0 &&
            setsockopt(test, ip_option::level, ip_option::multicast_loop, 0) >= 0 && bind(test, &here) >= 0 &&
            setsockopt(test, ip_option::level, ip_option::join_group, member) >= 0)
            return test;
        logError(report_no_socket, "the LAN test cannot open its socket");
        if (test >= 0) close(test);
        return -1;
    }

    void exchange(int test, size_t size, uint8_t filler) {
        constexpr int in_time = 1, patience = 301; // seconds
        std::vector<uint8_t> frame(size, filler);
        std::fill_n(frame.begin(), header_size, uint8_t(0));
        frame[0] = 8; // as an echo request begins
        storeBig16(&frame[length_at], uint32_t(size));
        storeBig16(&frame[sequence_at], ++sequence_);
        const sockaddr_in to = ipv4Address(group, port);
        ++sent_;
        sendto(test, frame.data(), int(frame.size()), 0, reinterpret_cast<const sockaddr*>(&to), sizeof to);
        for (int second = 0; second < patience && !stopping(); ++second)
            if (comesBack(test, frame)) {
                second < in_time ? ++in_time_ : ++late_;
                return;
            }
    }

    // Within a second. An earlier frame that was given up does not count.
    static bool comesBack(int test, const std::vector<uint8_t>& frame) {
        const uint64_t end = tickIn(1);
        while (tick64Get() < end) {
            fd_set readable;
            FD_SET(test, &readable);
            const timeval rest{
                0, int32_t((end - tick64Get()) * 1'000'000 / uint64_t(sysClkRateGet()) % 1'000'000)};
            if (select(test + 1, &readable, nullptr, nullptr, &rest) <= 0) continue;
            std::vector<uint8_t> heard(2048);
            const int length = recv(test, heard.data(), int(heard.size()), message_no_wait);
            heard.resize(size_t(std::max(length, 0)));
            if (heard.size() < header_size ||
                !std::equal(heard.begin(), heard.begin() + header_size, frame.begin()))
                continue;
            if (heard != frame) logError(report_damaged, "RX and TX frames did not match");
            return true;
        }
        return false;
    }

    int sent_ = 0, in_time_ = 0, late_ = 0;
    uint16_t sequence_ = 0;
};

} // namespace

// The manager of 802.1X may still be starting.
void restoreDot1x() {
    if (key_saved_dot1x.get() != dot1x_switched_off) return;
    while (dmSetUint32(key_dot1x_enabled, 1) < 0 && errno == error_dm_no_key)
        taskDelay(sysClkRateGet());
    key_saved_dot1x.set(dot1x_nothing_saved);
}

std::unique_ptr<LoadJob> lanTest() {
    return std::make_unique<LanTest>();
}

} // namespace vireo
