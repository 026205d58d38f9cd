#pragma once

// One LLC connection (type 2) as a state machine. It knows neither sockets nor drivers: it is told of frames and of time, and
// asks its link and its owner for the rest.

#include "net/llc/frame.h"

#include <deque>

namespace vireo {

// Of the network port. Times in milliseconds.
struct LlcParameters {
    uint8_t window = 1;     // frames that may come before we answer
    uint8_t most_tries = 3; // N2
    uint16_t longest_data = 1496;
    uint32_t acknowledgement_time = 1000, poll_time = 1000, reject_time = 1000, busy_time = 1000,
             idle_time = 10000;
    uint32_t longest_queue = 32; // frames that wait for the driver
};
static_assert(sizeof(LlcParameters) == 28);

class LlcLink {
public:
    virtual ~LlcLink() = default;
    virtual const LlcParameters& parameters() const = 0;
    virtual bool isStrict() const = 0;           // to the letter of the standard
    virtual int send(const LlcFrame& frame) = 0; // 0 or an error number
    virtual void countBadFrame() = 0;
};

class LlcOwner {
public:
    virtual ~LlcOwner() = default;
    virtual void connected() = 0;
    virtual void received(std::span<const uint8_t> data) = 0; // it may say `receiveBusy` here
    virtual void disconnected(bool in_order) = 0; // else the peer has vanished, or lost the connection
    virtual void lostFrames() = 0; // the peer starts anew, or the protocol is broken: only a disconnect is left
};

class LlcConnection {
public:
    enum class State {
        closed,
        calling, // we have asked for the connection
        called,  // the peer has
        normal,
        busy,   // our reader has no room
        reject, // a frame is missing
        await,  // the same three while the peer is asked for a sign of life
        await_busy,
        await_reject,
        resetting,
        disconnecting,
        error,        // the peer was told of a broken rule
        reset_asked,  // by the peer
        reset_needed, // by us
    };

    LlcConnection(LlcLink& link, LlcOwner& owner) : link_(link), owner_(owner) {}
    LlcAddress own, peer;

    void call();
    void onCall(bool poll); // the peer's first frame: `accept` or `disconnect` answers it
    void accept();
    void disconnect();
    int send(std::vector<uint8_t> data);                    // at most `sendLength`: 0 or an error number
    int sendLength() const;                                 // 0 while nothing can be sent
    bool isIdle() const { return unacknowledged_.empty(); } // the peer has all that was sent
    void receiveBusy();
    void receiveReady();

    void onFrame(const LlcFrame& frame);
    void onTime(int milliseconds);
    State state() const { return state_; }
    bool isOpen() const { return state_ != State::closed; }
    void setWindow(uint8_t peers_window, bool is_answer); // of an XID frame

private:
    enum TimerName { acknowledgement, poll, reject, busy, identification, timer_count };
    enum class Missed { nothing, data, reject_is_out }; // while our reader was busy

    bool transfers() const { return state_ >= State::normal && state_ <= State::await_reject; }
    bool isReaderBusy() const { return state_ == State::busy || state_ == State::await_busy; }

    void sendUnnumbered(uint8_t kind, bool command, bool final, std::span<const uint8_t> data = {});
    void answer(uint8_t kind, const LlcFrame& frame) { sendUnnumbered(kind, false, frame.final); }
    void sendStatus(uint8_t kind, bool command, bool final);
    int sendData(const std::vector<uint8_t>& data, uint8_t number, bool command, bool final);
    bool resend(bool command, bool first_final); // false when there was nothing to send
    void identify();

    void start(TimerName timer, uint32_t milliseconds) { left_[timer] = int(milliseconds); }
    void stop(TimerName timer) { left_[timer] = 0; }
    void stopTransfer();
    void startPoll();
    void endPoll();
    void setPeerBusy(bool is_busy);
    void acknowledge(uint8_t expected);

    void startSetup(State state);
    void beginTransfer();
    void enterConnected(bool was_reset);
    void close(bool in_order);
    void refuse(const LlcFrame& frame, uint8_t reason);
    void needReset();

    void onSetupFrame(const LlcFrame& frame);
    void onResetFrame(const LlcFrame& frame);
    void onErrorFrame(const LlcFrame& frame);
    void onDisconnectingFrame(const LlcFrame& frame);
    void onTransferFrame(const LlcFrame& frame);
    void onData(const LlcFrame& frame);
    void onDataWhileBusy(const LlcFrame& frame);
    void onMissingData(const LlcFrame& frame);
    void onStatus(const LlcFrame& frame);
    void onStatusWhileWaiting(const LlcFrame& frame);

    void expired(TimerName timer);
    void askForLife(TimerName timer);

    LlcLink& link_;
    LlcOwner& owner_;
    State state_ = State::closed;
    std::deque<std::vector<uint8_t>> unacknowledged_;
    uint8_t next_ = 0, expected_ = 0; // V(S) and V(R)
    uint8_t sent_to_us_ = 0;          // up to this number, whether it was taken or not
    uint8_t window_ = 1;
    int tries_ = 0, identification_tries_ = 0;
    bool polls_ = false;       // an answer to a poll is outstanding
    bool owed_final_ = false;  // to the peer's SABME
    bool peer_called_ = false; // while we do, or in a reset
    bool peer_busy_ = false;
    Missed missed_ = Missed::nothing;
    std::array<uint8_t, 5> refusal_{};
    std::array<int, timer_count> left_{}; // milliseconds; 0: stopped
    uint32_t idle_ = 0;
};

} // namespace vireo
