#pragma once

// A host on the card's wire that speaks LLC, for tests.

#include "board/ethernet/test_wire.h"
#include "net/llc/connection.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include "platform/task.h"

#include <algorithm>
#include <deque>
#include <gtest/gtest.h>
#include <string>

namespace vireo {

struct LlcHost : LlcLink, LlcOwner {
    ethernet::TestWire::Peer peer;
    Bytes station = peer_station;
    LlcParameters settings{.most_tries = 30};
    LlcConnection line{*this, *this};
    std::string heard;
    bool is_connected = false, was_cut_off = false;
    std::vector<LlcFrame> frames; // that came for him
    uint64_t next_tick = 0;

    LlcHost(ethernet::TestWire& wire, uint8_t sap, uint8_t last_of_station = peer_station.back()) : peer(wire) {
        station.back() = last_of_station;
        line.own = {.sap = 4};
        std::ranges::copy(station, line.own.station.begin());
        line.peer = {.sap = sap};
        std::copy_n(test_station, mac_length, line.peer.station.begin());
    }

    // Lets him take one frame, if one comes soon.
    void live(int ticks = 20) {
        constexpr int tick_ms = 200, ticks_between = 20;
        const Bytes frame = peer.receive(ticks);
        if (const uint64_t now = tick64Get(); now >= next_tick) {
            next_tick = now + ticks_between;
            line.onTime(tick_ms);
        }
        if (frame.empty() || !std::equal(station.begin(), station.end(), frame.begin())) return;
        const size_t length = loadBig16(&frame[12]);
        if (length > 1500) return;
        kept_.emplace_back(frame.begin() + 14, frame.begin() + 14 + long(length));
        const auto parsed = LlcFrame::parse(kept_.back());
        ASSERT_TRUE(parsed);
        frames.push_back(*parsed);
        if (parsed->kind != llc_xid) line.onFrame(*parsed);
    }

    const LlcParameters& parameters() const override { return settings; }
    bool isStrict() const override { return false; }
    int send(const LlcFrame& frame) override {
        const Bytes bytes = frame.bytes();
        Bytes whole = ethernetFrame(uint16_t(bytes.size()), bytes);
        std::ranges::copy(station, whole.begin() + mac_length);
        peer.send(whole);
        return 0;
    }
    void countBadFrame() override {}
    void connected() override { is_connected = true; }
    void received(std::span<const uint8_t> data) override { heard.append(data.begin(), data.end()); }
    void disconnected(bool in_order) override {
        is_connected = false;
        was_cut_off |= !in_order;
    }
    void lostFrames() override { was_cut_off = true; }

private:
    std::deque<Bytes> kept_; // what the frames are made of
};

} // namespace vireo
