#include "net/llc/connection.h"

#include "platform/errors.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr uint8_t step = 2; // of sequence numbers
constexpr uint8_t reason_control = 0x01, reason_expected = 0x08;
constexpr uint32_t identification_time = 5000;

bool isUnnumbered(uint8_t kind) {
    return (kind & 3) == 3;
}

} // namespace

// ----------------------------------------------------------------------------------------------------- sending

void LlcConnection::sendUnnumbered(uint8_t kind, bool command, bool final, std::span<const uint8_t> data) {
    link_.send({.from = own, .to = peer, .command = command, .final = final, .kind = kind, .data = data});
}

void LlcConnection::sendStatus(uint8_t kind, bool command, bool final) {
    link_.send(
        {.from = own, .to = peer, .command = command, .final = final, .kind = kind, .expected = expected_});
}

int LlcConnection::sendData(const std::vector<uint8_t>& data, uint8_t number, bool command, bool final) {
    return link_.send({.from = own,
                       .to = peer,
                       .command = command,
                       .final = final,
                       .kind = llc_information,
                       .number = number,
                       .expected = expected_,
                       .data = data});
}

bool LlcConnection::resend(bool command, bool first_final) {
    uint8_t number = uint8_t(next_ - step * unacknowledged_.size());
    for (const std::vector<uint8_t>& data : unacknowledged_) {
        sendData(data, number, command, std::exchange(first_final, false));
        number = uint8_t(number + step);
    }
    return !unacknowledged_.empty();
}

int LlcConnection::send(std::vector<uint8_t> data) {
    if (state_ != State::normal && state_ != State::busy && state_ != State::reject) return error_access;
    if (peer_busy_) return error_io;
    if (int(data.size()) > link_.parameters().longest_data) return error_message_too_long;
    const bool asks = !polls_;
    if (const int error = sendData(data, next_, true, asks)) return error;
    unacknowledged_.push_back(std::move(data));
    next_ = uint8_t(next_ + step);
    if (asks) startPoll();
    if (left_[acknowledgement] == 0) start(acknowledgement, link_.parameters().acknowledgement_time);
    return 0;
}

int LlcConnection::sendLength() const {
    const bool sends = state_ == State::normal || state_ == State::busy || state_ == State::reject;
    return sends && !peer_busy_ && unacknowledged_.size() < window_ ? link_.parameters().longest_data : 0;
}

// The two tell each other what they are and how many frames may come at once.
void LlcConnection::identify() {
    const uint8_t about_us[] = {0x81, 3, uint8_t(link_.parameters().window << 1)};
    sendUnnumbered(llc_xid, true, true, about_us);
    start(identification, identification_time);
}

void LlcConnection::setWindow(uint8_t peers_window, bool is_answer) {
    window_ = std::min(peers_window, link_.parameters().window);
    if (is_answer) stop(identification);
}

// ------------------------------------------------------------------------------------------- timers and counters

void LlcConnection::stopTransfer() {
    for (const TimerName timer : {acknowledgement, poll, reject, busy})
        stop(timer);
}

void LlcConnection::startPoll() {
    if (!std::exchange(polls_, true)) tries_ = 0;
    start(poll, link_.parameters().poll_time);
}

void LlcConnection::endPoll() {
    polls_ = false;
    stop(poll);
}

void LlcConnection::setPeerBusy(bool is_busy) {
    if (is_busy && !peer_busy_) start(busy, link_.parameters().busy_time);
    if (!is_busy) stop(busy);
    peer_busy_ = is_busy;
}

void LlcConnection::acknowledge(uint8_t expected) {
    const uint8_t first = uint8_t(next_ - step * unacknowledged_.size());
    const size_t count = uint8_t(expected - first) / step;
    if (count > 0) {
        unacknowledged_.erase(unacknowledged_.begin(), unacknowledged_.begin() + long(count));
        tries_ = 0;
        stop(acknowledgement);
    }
    if (!unacknowledged_.empty() && left_[acknowledgement] == 0)
        start(acknowledgement, link_.parameters().acknowledgement_time);
}

// -------------------------------------------------------------------------------------------- from start to end

void LlcConnection::startSetup(State state) {
    peer_called_ = false;
    polls_ = true;
    tries_ = 0;
    state_ = state;
    sendUnnumbered(state == State::disconnecting ? llc_disc : llc_sabme, true, true);
    start(acknowledgement, link_.parameters().acknowledgement_time);
}

void LlcConnection::call() {
    window_ = link_.parameters().window;
    startSetup(State::calling);
}

void LlcConnection::onCall(bool poll) {
    window_ = link_.parameters().window;
    owed_final_ = poll;
    state_ = State::called;
}

void LlcConnection::beginTransfer() {
    next_ = expected_ = sent_to_us_ = 0;
    tries_ = 0;
    unacknowledged_.clear();
    polls_ = peer_busy_ = false;
    missed_ = Missed::nothing;
    stopTransfer();
    state_ = State::normal;
}

void LlcConnection::accept() {
    if (state_ != State::called) return;
    sendUnnumbered(llc_ua, false, owed_final_);
    beginTransfer();
    identify();
}

void LlcConnection::enterConnected(bool was_reset) {
    beginTransfer();
    if (was_reset) return;
    identify();
    owner_.connected();
}

void LlcConnection::close(bool in_order) {
    for (int& timer : left_)
        timer = 0;
    unacknowledged_.clear();
    if (std::exchange(state_, State::closed) != State::closed) owner_.disconnected(in_order);
}

void LlcConnection::disconnect() {
    switch (state_) {
    case State::called:
    case State::reset_asked:
        sendUnnumbered(llc_dm, false, owed_final_);
        return close(true);
    case State::reset_needed:
        if (!peer_called_) return startSetup(State::disconnecting);
        sendUnnumbered(llc_dm, false, owed_final_);
        return close(true);
    case State::closed:
    case State::disconnecting:
        return;
    default:
        stopTransfer();
        return startSetup(State::disconnecting);
    }
}

// The frame breaks a rule, and the peer is told which.
void LlcConnection::refuse(const LlcFrame& frame, uint8_t reason) {
    refusal_ = {frame.control[0], frame.control[1], next_,
                uint8_t(expected_ | (frame.command ? 0 : llc_is_response)), reason};
    const bool final = reason == reason_expected && frame.isPoll();
    stopTransfer();
    tries_ = 0;
    state_ = State::error;
    sendUnnumbered(llc_frmr, false, final, refusal_);
    start(acknowledgement, link_.parameters().acknowledgement_time);
    owner_.lostFrames();
}

void LlcConnection::needReset() {
    stopTransfer();
    peer_called_ = false;
    state_ = State::reset_needed;
    owner_.lostFrames();
}

// ------------------------------------------------------------------------------------------------ our own reader

void LlcConnection::receiveBusy() {
    if (!transfers() || isReaderBusy()) return;
    const bool reject_is_out = state_ == State::reject || state_ == State::await_reject;
    missed_ = reject_is_out ? Missed::reject_is_out : Missed::nothing;
    const bool waits = state_ == State::await || state_ == State::await_reject;
    state_ = waits ? State::await_busy : State::busy;
    const bool asks = !waits && !polls_;
    sendStatus(llc_rnr, true, asks);
    if (asks) startPoll();
}

void LlcConnection::receiveReady() {
    if (!isReaderBusy()) return;
    const bool waits = state_ == State::await_busy;
    const bool asks = missed_ == Missed::data && !waits && !polls_;
    sendStatus(missed_ == Missed::data ? llc_rej : llc_rr, true, asks);
    if (missed_ == Missed::data) start(reject, link_.parameters().reject_time);
    if (asks) startPoll();
    if (missed_ == Missed::nothing) {
        state_ = waits ? State::await : State::normal;
    } else {
        state_ = waits ? State::await_reject : State::reject;
    }
}

// ------------------------------------------------------------------------------------------- frames that come in

void LlcConnection::onFrame(const LlcFrame& frame) {
    switch (state_) {
    case State::closed:
        return;
    case State::calling:
    case State::resetting:
        return onSetupFrame(frame);
    case State::disconnecting:
        return onDisconnectingFrame(frame);
    case State::error:
        return onErrorFrame(frame);
    case State::called:
    case State::reset_asked:
    case State::reset_needed:
        return onResetFrame(frame);
    default:
        return onTransferFrame(frame);
    }
}

void LlcConnection::onSetupFrame(const LlcFrame& frame) {
    const bool was_reset = state_ == State::resetting;
    switch (frame.kind) {
    case llc_sabme:
        if (was_reset) { // he knows nothing of the connection that we try to save
            stop(acknowledgement);
            owed_final_ = frame.final;
            state_ = State::reset_asked;
            return owner_.lostFrames();
        }
        // both call at once
        next_ = expected_ = 0;
        tries_ = 0;
        unacknowledged_.clear();
        peer_called_ = true;
        return answer(llc_ua, frame);
    case llc_ua:
        if (frame.final == polls_) enterConnected(was_reset);
        return;
    case llc_disc:
        answer(llc_dm, frame);
        return close(false);
    case llc_dm:
        return close(false);
    default:
        return;
    }
}

void LlcConnection::onDisconnectingFrame(const LlcFrame& frame) {
    if (frame.kind == llc_disc) return answer(llc_ua, frame);
    if (frame.kind == llc_sabme) answer(llc_dm, frame);
    if (frame.kind == llc_sabme || frame.kind == llc_dm || (frame.kind == llc_ua && frame.final == polls_))
        close(true);
}

void LlcConnection::onErrorFrame(const LlcFrame& frame) {
    switch (frame.kind) {
    case llc_sabme:
        stop(acknowledgement);
        owed_final_ = frame.final;
        state_ = State::reset_asked;
        return owner_.lostFrames();
    case llc_disc:
        answer(llc_ua, frame);
        return close(true);
    case llc_dm:
        return close(false);
    case llc_frmr:
        return needReset();
    default:
        if (!frame.command) return;
        sendUnnumbered(llc_frmr, false, false, refusal_);
        start(acknowledgement, link_.parameters().acknowledgement_time);
    }
}

// Before somebody has accepted the connection, or decided what follows a reset
void LlcConnection::onResetFrame(const LlcFrame& frame) {
    if (frame.kind == llc_disc) answer(llc_dm, frame);
    if (frame.kind == llc_disc || frame.kind == llc_dm) return close(false);
    if (frame.kind != llc_sabme) return;
    owed_final_ = frame.final;
    peer_called_ = true;
}

void LlcConnection::onTransferFrame(const LlcFrame& frame) {
    switch (frame.kind) {
    case llc_disc:
        answer(llc_ua, frame);
        return close(sent_to_us_ == expected_); // who does not send again what was lost has left in the middle
    case llc_dm:
        return close(false);
    case llc_sabme:
        owed_final_ = frame.final;
        stopTransfer();
        state_ = State::reset_asked;
        return owner_.lostFrames();
    case llc_frmr:
        return needReset();
    default:
        break;
    }
    const bool is_data = frame.kind == llc_information;
    if (isUnnumbered(frame.kind) ||
        (!is_data && frame.kind != llc_rr && frame.kind != llc_rnr && frame.kind != llc_rej)) {
        link_.countBadFrame();
        return refuse(frame, reason_control);
    }
    const uint8_t first = uint8_t(next_ - step * unacknowledged_.size());
    if (uint8_t(frame.expected - first) > uint8_t(next_ - first)) return refuse(frame, reason_expected);
    if (frame.isFinal() && !polls_) { // an answer to no question
        if (link_.isStrict()) refuse(frame, reason_control);
        return;
    }
    const bool waits = state_ >= State::await;
    if (!is_data) return waits ? onStatusWhileWaiting(frame) : onStatus(frame);
    const uint8_t after = uint8_t(frame.number + step);
    if (int8_t(after - sent_to_us_) > 0) sent_to_us_ = after;
    if (isReaderBusy()) return onDataWhileBusy(frame);
    frame.number == expected_ ? onData(frame) : onMissingData(frame);
}

// The next one in order. While it takes the data, the owner may say that it has no more room.
void LlcConnection::onData(const LlcFrame& frame) {
    const State before = state_;
    const bool waited = before == State::await || before == State::await_reject;
    const bool asked_before = polls_;
    expected_ = uint8_t(expected_ + step);
    if (frame.isFinal() && !waited) endPoll();
    if (frame.isFinal() && waited) setPeerBusy(false);
    acknowledge(frame.expected);
    if (before == State::reject || before == State::await_reject) stop(reject);
    if (before == State::reject) state_ = State::normal;
    if (before == State::await_reject) state_ = State::await;
    owner_.received(frame.data);
    if (!transfers()) return;
    if (frame.isPoll()) return sendStatus(isReaderBusy() ? llc_rnr : llc_rr, false, true);
    if (isReaderBusy()) {
        if (frame.isFinal()) resend(true, false);
        return;
    }
    if (waited && frame.isFinal()) { // the sign of life that was asked for
        if (!resend(true, true)) sendStatus(llc_rr, true, true);
        startPoll();
        state_ = State::normal;
        return;
    }
    const bool as_response = before == State::reject && !(asked_before && !frame.isFinal());
    sendStatus(llc_rr, !as_response, false);
}

// One or more before it are missing: they are asked for once.
void LlcConnection::onMissingData(const LlcFrame& frame) {
    const bool waited = state_ == State::await;
    if (state_ == State::reject || state_ == State::await_reject) {
        if (frame.isFinal() && state_ == State::await_reject) return onStatusWhileWaiting(frame);
        if (frame.isPoll()) sendStatus(llc_rr, false, true);
        if (frame.isFinal()) endPoll();
        return acknowledge(frame.expected);
    }
    const bool asks = !frame.isPoll() && (frame.isFinal() || !polls_);
    const bool as_command = asks || (waited && !frame.isPoll());
    sendStatus(llc_rej, as_command, asks || frame.isPoll());
    acknowledge(frame.expected);
    if (waited && frame.isFinal()) resend(true, false);
    if (asks) startPoll();
    start(reject, link_.parameters().reject_time);
    if (frame.isFinal()) setPeerBusy(false);
    state_ = waited && !frame.isFinal() ? State::await_reject : State::reject;
}

// Our reader has no room: the data is lost, and asked for again when it has.
void LlcConnection::onDataWhileBusy(const LlcFrame& frame) {
    const bool in_order = frame.number == expected_, waited = state_ == State::await_busy;
    const bool asks = !frame.isPoll() && (waited ? frame.isFinal() && !in_order : frame.isFinal() || !polls_);
    sendStatus(llc_rnr, !frame.isPoll(), asks || frame.isPoll());
    acknowledge(frame.expected);
    if (asks) startPoll();
    if (frame.isFinal()) {
        setPeerBusy(false);
        if (waited) {
            if (!asks) endPoll();
            resend(true, false);
            state_ = State::busy;
        }
    }
    if (in_order && missed_ == Missed::reject_is_out) stop(reject);
    if (in_order || waited || missed_ == Missed::nothing) missed_ = Missed::data;
}

void LlcConnection::onStatus(const LlcFrame& frame) {
    const uint8_t own_status = state_ == State::busy ? llc_rnr : llc_rr;
    const bool asks_again = frame.kind == llc_rej;
    acknowledge(frame.expected);
    setPeerBusy(frame.kind == llc_rnr);
    if (frame.isPoll()) {
        // A frame that is sent again as a response answers as well.
        if (!asks_again || state_ == State::busy || unacknowledged_.empty())
            sendStatus(own_status, false, true);
        if (asks_again) state_ == State::busy ? resend(true, false) : resend(false, true);
        return;
    }
    const bool asks = frame.isFinal() || !polls_;
    if (frame.isFinal()) endPoll();
    if (asks_again && resend(true, asks) && asks) startPoll();
}

// The peer was asked for a sign of life.
void LlcConnection::onStatusWhileWaiting(const LlcFrame& frame) {
    acknowledge(frame.expected);
    setPeerBusy(frame.kind == llc_rnr);
    if (frame.isPoll()) return sendStatus(state_ == State::await_busy ? llc_rnr : llc_rr, false, true);
    if (!frame.isFinal()) return;
    endPoll();
    const bool misses = state_ == State::await_reject;
    state_ = state_ == State::await ? State::normal : misses ? State::reject : State::busy;
    if (frame.kind != llc_rnr && resend(true, misses) && misses) startPoll();
}

// -------------------------------------------------------------------------------------------------------- time

void LlcConnection::onTime(int milliseconds) {
    for (int timer = 0; timer < timer_count; ++timer) {
        if (left_[size_t(timer)] == 0) continue;
        left_[size_t(timer)] -= milliseconds;
        if (left_[size_t(timer)] > 0) continue;
        left_[size_t(timer)] = 0;
        expired(TimerName(timer));
    }
    idle_ += uint32_t(milliseconds);
    if (idle_ < link_.parameters().idle_time) return;
    idle_ = 0;
    if (polls_ || (state_ != State::normal && state_ != State::busy && state_ != State::reject)) return;
    sendStatus(state_ == State::busy ? llc_rnr : llc_rr, true, true);
    startPoll();
}

void LlcConnection::expired(TimerName timer) {
    const bool may_try_again = tries_ < link_.parameters().most_tries;
    if (timer == identification) {
        if (++identification_tries_ < link_.parameters().most_tries) identify();
    } else if (transfers()) {
        if (may_try_again) return askForLife(timer);
        stopTransfer();
        peer_called_ = false;
        if (!link_.isStrict()) return startSetup(State::resetting);
        state_ = State::reset_needed;
        owner_.lostFrames();
    } else if (timer != acknowledgement) {
        return;
    } else if (state_ == State::calling || state_ == State::resetting) {
        if (peer_called_) return enterConnected(state_ == State::resetting);
        if (!may_try_again) return close(false);
        ++tries_;
        sendUnnumbered(llc_sabme, true, true);
        start(acknowledgement, link_.parameters().acknowledgement_time);
    } else if (state_ == State::disconnecting) {
        if (!may_try_again) return close(true);
        ++tries_;
        sendUnnumbered(llc_disc, true, true);
        start(acknowledgement, link_.parameters().acknowledgement_time);
    } else if (state_ == State::error) {
        if (!may_try_again) return needReset();
        ++tries_;
        sendUnnumbered(llc_frmr, false, false, refusal_);
        start(acknowledgement, link_.parameters().acknowledgement_time);
    }
}

void LlcConnection::askForLife(TimerName timer) {
    const bool waits = state_ >= State::await;
    const bool misses = state_ == State::reject || state_ == State::await_reject;
    if (timer == reject) {
        if (state_ == State::busy || state_ == State::await_busy) missed_ = Missed::data;
        if (waits || (state_ != State::busy && state_ != State::reject)) return;
    }
    if (timer != poll && (waits || polls_)) return;
    const bool asks_for_missing = (timer == reject && state_ == State::reject) || state_ == State::await_reject;
    sendStatus(isReaderBusy() ? llc_rnr : asks_for_missing ? llc_rej : llc_rr, true, true);
    startPoll();
    ++tries_;
    if (misses && !waits) start(reject, link_.parameters().reject_time);
    if (waits || (timer == reject && state_ == State::reject)) return;
    state_ = state_ == State::normal ? State::await : misses ? State::await_reject : State::await_busy;
}

} // namespace vireo
