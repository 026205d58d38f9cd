#include "printsvc/dlc.h"

#include "net/llc/llc.h"
#include "net/llc/test_host.h"
#include "printerlink/test_printer.h"
#include "settings/llc.h"
#include "settings/network_port.h"
#include "settings/printing.h"
#include "settings/system.h"

namespace vireo {

// A host that prints a text as far as he is told to, and hangs up when the card has it.
struct DlcHost : LlcHost {
    std::string text;
    size_t sent = 0, pause_at = std::string::npos;

    DlcHost(ethernet::TestWire& wire, uint8_t number) : LlcHost(wire, 0xB4, number) {}
    void step() {
        live(2);
        constexpr size_t largest_piece = 1400;
        const size_t end = std::min(text.size(), pause_at);
        while (is_connected && sent < end && line.sendLength() > 0) {
            const std::string piece =
                text.substr(sent, std::min({largest_piece, end - sent, size_t(line.sendLength())}));
            if (line.send({piece.begin(), piece.end()}) != 0) break;
            sent += piece.size();
        }
        if (is_connected && hasSentAll() && !text.empty()) line.disconnect();
    }
    bool hasSentAll() const { return sent == text.size() && line.isIdle(); }
};

struct DlcPrinting : PrinterTest {
    WirePort& port = WirePort::start();
    ethernet::TestWire wire{port.jack};
    std::vector<DlcHost*> hosts;

    void SetUp() override {
        ASSERT_NO_FATAL_FAILURE(PrinterTest::SetUp());
        for (const Key key : std::initializer_list<Key>{key_llc_state, key_llc_protocol, key_port_count})
            dmKeepUint32(key, 1);
        for (const Key key : std::initializer_list<Key>{key_llc_acknowledgement, key_driver_restarts,
                                                        key_shutdown_applications, key_driver_unit})
            dmKeepUint32(key, 0);
        dmKeepUint32(key_port_driver_state, mac_open);
        dmKeepUint32(key_idle_timeout, 270);
        dmKeepString(key_driver_name, "test", 9);
        dmKeepStruct(key_mac_address, test_station, mac_length);
        ASSERT_EQ(llc_Startup(), 0);
        ASSERT_EQ(llcAppKeys(), 0);
        ASSERT_EQ(llcAppInit(), 0);
    }

    template<class Condition>
    bool comes(Condition condition, int seconds = 60) {
        for (const uint64_t end = tick64Get() + uint64_t(seconds) * ticks_a_second; tick64Get() < end;) {
            for (DlcHost* host : hosts)
                host->step();
            if (condition()) return true;
        }
        return condition();
    }
    bool calls(DlcHost& host) {
        if (!std::ranges::count(hosts, &host)) hosts.push_back(&host);
        host.line.call();
        return comes([&] { return host.is_connected || !host.line.isOpen(); }) && host.is_connected;
    }
};

TEST_F(DlcPrinting, WhateverThePrinterSuffersFromAJobIsPrintedOnce) {
    enum Moment { before, in_the_middle, after };
    size_t jobs = 0;
    for (const auto& [trouble, cure] : troubles_and_cures)
        for (const Moment moment : {before, in_the_middle, after}) {
            SCOPED_TRACE(std::string(trouble) + " " + std::to_string(moment));
            DlcHost host(wire, 9);
            host.text = testData(300'000, uint32_t(++jobs));
            if (moment == before) printer_->command(trouble);
            host.pause_at = 200'000;
            ASSERT_TRUE(calls(host));
            comes([&] { return host.sent == host.pause_at; }, 10);
            if (moment == in_the_middle) printer_->command(trouble);
            host.pause_at = host.text.npos;
            if (moment == after) {
                EXPECT_TRUE(comes([&] { return host.hasSentAll(); }));
                printer_->command(trouble);
            }
            comes([] { return false; }, 400); // longer than a silent client may stay
            printer_->command(cure);
            EXPECT_TRUE(comes([&] { return printer_->finishedJobs().size() >= jobs; }));
            ASSERT_EQ(printedFiles().size(), jobs);
            EXPECT_TRUE(printed(printedFiles().back()) == host.text) << printedFiles().back();
            EXPECT_TRUE(comes([&] { return !host.line.isOpen(); }));
            EXPECT_FALSE(host.was_cut_off);
            hosts.clear();
        }
}

TEST_F(DlcPrinting, AHostWhoStopsKeepsOthersOutNoLongerThanTheIdleTimeout) {
    constexpr int idle_seconds = 100, seconds_to_call = 35;
    key_idle_timeout.set(idle_seconds);
    const struct {
        const char* what;
        size_t sends;
        bool is_there;
    } cases[] = {
        {"says nothing", 0, true}, {"stops in the middle", 5000, true}, {"was switched off", 5000, false}};
    size_t jobs = 0;
    for (const auto& it : cases) {
        SCOPED_TRACE(it.what);
        DlcHost silent(wire, 9), other(wire, 10);
        silent.text = testData(10'000);
        silent.pause_at = it.sends;
        ASSERT_TRUE(calls(silent));
        EXPECT_TRUE(comes([&] { return silent.sent == it.sends && silent.line.isIdle(); }));
        if (!it.is_there) hosts.clear();
        other.text = testData(5000, uint32_t(++jobs));
        const uint64_t end = tick64Get() + (idle_seconds + seconds_to_call) * ticks_a_second;
        while (!calls(other) && tick64Get() < end) {
        }
        ASSERT_TRUE(other.is_connected) << "others wait";
        EXPECT_EQ(silent.is_connected, !it.is_there) << "he hears it, if he can";
        EXPECT_TRUE(comes([&] { return !other.line.isOpen(); }));
        EXPECT_TRUE(comes([&] { return printed(printedFiles().back()) == other.text; }));
        EXPECT_TRUE(it.sends == 0 ||
                    printedFiles().at(printedFiles().size() - 2).find("broken-off") != std::string::npos);
        hosts.clear();
    }
}

// He was told that the card has it all, whether the card had looked at it or not.
TEST_F(DlcPrinting, AJobThatItsHostHasSentWholeIsPrintedThoughDlcIsSwitchedOff) {
    printer_->command("paper out");
    DlcHost greedy(wire, 9);
    greedy.text = testData(1'000'000);
    ASSERT_TRUE(calls(greedy));
    comes([] { return false; }, 10);
    ASSERT_LT(greedy.sent, greedy.text.size());
    greedy.line.disconnect();
    comes([&] { return !greedy.line.isOpen(); });
    hosts.clear();
    printer_->command("paper in");
    ASSERT_TRUE(finished(1));

    uint32_t jobs = 1;
    for (const Key key : {key_llc_state, key_llc_protocol}) {
        SCOPED_TRACE(key);
        printer_->command("paper out");
        DlcHost host(wire, 9);
        host.text = testData(greedy.sent - 3000, ++jobs); // its end is not in the printer yet
        ASSERT_TRUE(calls(host));
        ASSERT_TRUE(comes([&] { return !host.line.isOpen(); }));
        hosts.clear();
        dmSetUint32(key, 0);
        taskDelay(ticks_a_second);
        dmSetUint32(key, 1);
        printer_->command("paper in");
        ASSERT_TRUE(finished(jobs));
        EXPECT_TRUE(printed(printedFiles().back()) == host.text) << printedFiles().back();
    }
}

} // namespace vireo
