/*
 * Runs the connection's state machine without a network: an `End` is at once link and owner of its
 * machine, so what the machine sends lands as bytes in `sent` and what it delivers in `got`.
 * `exchange` carries those bytes between two ends and moves both clocks, while `copies` decides
 * how often each frame arrives. Tests of single steps leave `exchange` out, feed one machine by
 * hand and compare its state and answers. Time passes only through `onTime`, so the tests do not
 * wait for a real clock.
 */
#include "net/llc/connection.h"

#include <functional>
#include <gtest/gtest.h>
#include <string>

using namespace vireo;

namespace {

using Bytes = std::vector<uint8_t>;
using State = LlcConnection::State;

// One end of a connection, and what it has sent.
struct End final : LlcLink, LlcOwner {
    // Thirty tries let a connection outlive a run of lost frames; a test that wants it given up
    // sooner lowers the number.
    LlcParameters settings{.window = 4, .most_tries = 30};
    std::deque<Bytes> sent;
    std::string got;
    bool is_connected = false, lost = false, reads = true, ended_in_order = false;
    // The machine keeps references to this very object, so an `End` must stay where it was built:
    // the machine in a copy would still report to the original.
    LlcConnection machine{*this, *this};

    const LlcParameters& parameters() const override { return settings; }
    bool isStrict() const override { return false; }
    // Kept as bytes because the `data` of a frame is only a view; it also sends every frame
    // through `bytes` and `parse`.
    int send(const LlcFrame& frame) override { return sent.push_back(frame.bytes()), 0; }
    void countBadFrame() override {}
    void connected() override { is_connected = true; }
    void received(std::span<const uint8_t> data) override {
        got.append(data.begin(), data.end());
        // The piece in hand is already taken; the machine turns away only what follows, until
        // `receiveReady`.
        if (!reads) machine.receiveBusy();
    }
    void disconnected(bool in_order) override {
        is_connected = false;
        ended_in_order = in_order;
    }
    void lostFrames() override { lost = true; }

    // A SABME opens a closed machine, but goes to `onFrame` of an open one, where it means that
    // the peer starts anew. For an XID, `parse` has already made sure of three data bytes and a
    // window above 0: a third byte of 8 gives 4.
    void take(const Bytes& bytes) {
        const auto frame = LlcFrame::parse(bytes);
        ASSERT_TRUE(frame);
        if (frame->kind == llc_xid) return machine.setWindow(frame->data[2] >> 1, frame->isFinal());
        if (!machine.isOpen() && frame->kind == llc_sabme) {
            machine.onCall(frame->final);
            return machine.accept();
        }
        machine.onFrame(*frame);
    }
};

struct LlcConnectionTest : testing::Test {
    End host, card;
    std::function<int()> copies = [] { return 1; }; // of each frame that arrive

    void exchange(int milliseconds) {
        for (int time = 0; time < milliseconds; time += 200) {
            // Passes go on until both queues are empty, so a frame, its answer and the answer to
            // that can all arrive within one step of 200 ms. The limit of 50 ends a dialogue that
            // would never fall silent.
            for (int pass = 0; pass < 50 && !(host.sent.empty() && card.sent.empty()); ++pass)
                for (auto [from, to] : {std::pair{&host, &card}, std::pair{&card, &host}})
                    for (const Bytes& frame : std::exchange(from->sent, {}))
                        for (int copy = copies(); copy > 0; --copy)
                            to->take(frame);
            // What a timer sends here waits for the next step, or after the last step for the next
            // call of `exchange`.
            host.machine.onTime(200);
            card.machine.onTime(200);
        }
    }
    void connect() {
        host.machine.call();
        exchange(1000);
        ASSERT_TRUE(host.is_connected);
        ASSERT_EQ(card.machine.state(), State::normal);
    }
};

// An RR response with the final bit set gives "RRr1 ", the space included. Kinds outside the
// table, such as XID, leave no trace.
std::string names(const std::deque<Bytes>& frames) { // as the tables of the standard have them
    std::string text;
    for (const Bytes& bytes : frames) {
        const auto frame = LlcFrame::parse(bytes);
        const std::pair<int, const char*> kinds[] = {
            {llc_information, "I"}, {llc_rr, "RR"},     {llc_rnr, "RNR"},   {llc_rej, "REJ"},    {llc_ua, "UA"},
            {llc_dm, "DM"},         {llc_disc, "DISC"}, {llc_frmr, "FRMR"}, {llc_sabme, "SABME"}};
        for (const auto& [kind, name] : kinds)
            if (frame->kind == kind)
                text += name + std::string(frame->command ? "c" : "r") + (frame->final ? "1 " : "0 ");
    }
    return text;
}

} // namespace

TEST_F(LlcConnectionTest, CarriesEverythingInOrderWhateverTheWireLoses) {
    connect();
    uint32_t dice = 5;
    copies = [&dice] {
        // A fixed seed makes every run lose the same frames. The upper bits are used since the low
        // ones of such a generator repeat after a few steps. Of 100 rolls, 0 to 9 lose the frame,
        // 10 to 14 double it and the rest deliver it once.
        dice = dice * 1103515245 + 12345;
        const uint32_t roll = (dice >> 16) % 100;
        return roll < 10 ? 0 : roll < 15 ? 2 : 1;
    };
    std::string to_card, to_host;
    for (int i = 0; i < 3000; ++i) {
        for (auto [from, text] : {std::pair{&host, &to_card}, std::pair{&card, &to_host}}) {
            const std::string piece = std::to_string(i) + " ";
            // Only what the machine accepted is noted, so a full window shortens the expected text
            // instead of failing the test.
            if (from->machine.sendLength() > 0 && from->machine.send({piece.begin(), piece.end()}) == 0)
                *text += piece;
        }
        // The card's reader stops for 20 rounds of every 100, which is 4 seconds of the machines'
        // time. Setting `reads` back is not enough: the machine stays busy until it is told.
        if (i % 100 == 0) card.reads = false;
        if (i % 100 == 20) card.reads = true, card.machine.receiveReady();
        exchange(200);
    }
    card.reads = true;
    card.machine.receiveReady();
    // A wire without losses lets the last resends finish before the texts are compared.
    copies = [] { return 1; };
    exchange(20000);
    // Two empty texts would be equal too. All 3000 pieces together would make 13890 characters.
    EXPECT_GT(to_card.size(), 3000u);
    EXPECT_TRUE(card.got == to_card);
    EXPECT_TRUE(host.got == to_host);
    EXPECT_FALSE(host.lost || card.lost);
    host.machine.disconnect();
    exchange(400);
    EXPECT_FALSE(card.machine.isOpen() || host.machine.isOpen());
    EXPECT_TRUE(card.ended_in_order);
}

TEST_F(LlcConnectionTest, APeerWhoLeavesBeforeAllOfHisDataWasTakenHasNotEndedInOrder) {
    // With {0, 4, 2} frame 4 came too early and was not kept, so it is still missing at the DISC;
    // only its repetition, as in {0, 4, 2, 4, 4}, completes the data. A reader with room for one
    // loses the 2 of {0, 2}, but nothing of {0, 0}, whose second frame is a repeat.
    const struct {
        std::vector<uint8_t> numbers; // of his frames, in steps of 2
        bool reads, is_in_order;
    } cases[] = {
        {{}, true, true},         {{0, 2}, true, true},          {{0, 2, 2}, true, true}, {{0, 4}, true, false},
        {{0, 4, 2}, true, false}, {{0, 4, 2, 4, 4}, true, true}, {{0, 2}, false, false},  {{0, 0}, false, true},
    };
    for (const auto& it : cases) {
        End end;
        end.reads = it.reads; // else it has room for one
        end.machine.onCall(true);
        end.machine.accept();
        for (const uint8_t number : it.numbers)
            end.machine.onFrame({.kind = llc_information, .number = number});
        end.machine.onFrame({.final = true, .kind = llc_disc});
        EXPECT_EQ(end.ended_in_order, it.is_in_order) << testing::PrintToString(it.numbers) << it.reads;
    }
}

// What the card sends back to a frame, by its state.
TEST_F(LlcConnectionTest, AnswersAsTheStandardAsks) {
    // Every row starts in `normal` with nothing sent or received, so 0 is the number expected next
    // and `expected = 8` confirms four frames that never went out. A command with the poll bit is
    // answered by a response with the final bit, hence REJr1 where the unpolled frame brings
    // REJc1.
    const struct {
        const char* what;
        std::function<void(LlcConnection&)> before;
        LlcFrame frame;
        const char* answer;
        State then;
    } cases[] = {
        {"in order", {}, {.final = true, .kind = llc_information}, "RRr1 ", State::normal},
        {"one is missing", {}, {.kind = llc_information, .number = 2}, "REJc1 ", State::reject},
        {"still", {}, {.final = true, .kind = llc_information, .number = 2}, "REJr1 ", State::reject},
        {"poll", {}, {.final = true, .kind = llc_rr}, "RRr1 ", State::normal},
        {"busy",
         [](LlcConnection& c) { c.receiveBusy(); },
         {.final = true, .kind = llc_information},
         "RNRc1 RNRr1 ",
         State::busy},
        {"end", {}, {.final = true, .kind = llc_disc}, "UAr1 ", State::closed},
        {"gone", {}, {.command = false, .kind = llc_dm}, "", State::closed},
        {"answer to no question", {}, {.command = false, .final = true, .kind = llc_rr}, "", State::normal},
        {"nothing was asked", {}, {.command = false, .kind = llc_ua}, "FRMRr0 ", State::error},
        {"confirms what was not sent",
         {},
         {.final = true, .kind = llc_rr, .expected = 8},
         "FRMRr1 ",
         State::error},
        {"starts anew", {}, {.final = true, .kind = llc_sabme}, "", State::reset_asked},
        {"refused", {}, {.command = false, .kind = llc_frmr, .data = Bytes(5)}, "", State::reset_needed},
    };
    for (const auto& it : cases) {
        End end;
        end.machine.onCall(true);
        end.machine.accept();
        // Drops the answer to the call. It comes ahead of `before`, whose own frames count: the
        // first RNR of the busy row is from `receiveBusy`.
        end.sent.clear();
        if (it.before) it.before(end.machine);
        end.machine.onFrame(it.frame);
        EXPECT_EQ(names(end.sent), it.answer) << it.what;
        EXPECT_EQ(end.machine.state(), it.then) << it.what;
    }
}

TEST_F(LlcConnectionTest, ASilentPeerIsGivenUp) {
    connect();
    copies = [] { return 0; };
    // Works on the running machine, which reads its parameters through the link.
    card.settings.most_tries = 3;
    ASSERT_EQ(card.machine.send({1, 2, 3}), 0);
    exchange(30000);
    EXPECT_FALSE(card.machine.isOpen());
    host.machine.disconnect();
    // The host still has 30 tries; at the default 1000 ms for each, 60 seconds are ample.
    exchange(60000);
    EXPECT_FALSE(host.machine.isOpen());
}

// His new job must not become the end of the one that was cut off.
TEST_F(LlcConnectionTest, APeerWhoComesBackIsNotTakenForTheOldOne) {
    connect();
    copies = [] { return 0; };
    ASSERT_EQ(card.machine.send({1, 2, 3}), 0);
    // Only the card's clock runs, until it stops asking for a sign of life and tries a reset.
    while (card.machine.state() != State::resetting)
        card.machine.onTime(200);
    // The SABME crosses the card's own reset. It is not accepted on the spot: the owner hears of
    // the loss, and its `disconnect` then refuses the call with a DM that carries the final bit
    // owed to the SABME.
    card.machine.onFrame({.final = true, .kind = llc_sabme});
    EXPECT_TRUE(card.lost);
    card.sent.clear();
    card.machine.disconnect();
    EXPECT_EQ(names(card.sent), "DMr1 ");
    EXPECT_FALSE(card.machine.isOpen());
}

TEST(LlcFrame, MalformedOnesAreRefused) {
    // The first four end before their control field is complete. The others have one data byte too
    // few, a window of 0 or a wrong format byte.
    for (const Bytes& bytes :
         {Bytes{}, Bytes{0xB4, 4}, Bytes{0xB4, 4, 1}, Bytes{0xB4, 4, 0}, Bytes{0xB4, 4, 0x87, 1, 2, 3, 4},
          Bytes{0xB4, 4, 0xAF, 0x81, 3}, Bytes{0xB4, 4, 0xAF, 0x81, 3, 0}, Bytes{0xB4, 4, 0xAF, 0x80, 3, 2}})
        EXPECT_FALSE(LlcFrame::parse(bytes)) << bytes.size();
}
