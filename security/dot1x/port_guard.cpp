#include "security/dot1x/port_guard.h"

namespace vireo {

void PortGuard::startLogin() {
    state_ = State::logging_in;
    host_.warn(true);
    host_.tellWhenNobodyAsks(action_ == dot1x_open_port);
    host_.logIn();
}

void PortGuard::linkShut() {
    if (!is_on_) {
        state_ = State::opening;
        return host_.openPort();
    }
    // The echo of our own request; the driver took the warning back with it.
    if (state_ == State::logging_in || state_ == State::shut) return host_.warn(true);
    startLogin();
}

void PortGuard::linkOpen() {
    if (state_ == State::open_all_the_same) return;
    state_ = State::open;
    host_.warn(false);
    host_.tellWhenNobodyAsks(false);
}

void PortGuard::linkDown() {
    state_ = State::link_down;
    host_.tellWhenNobodyAsks(false);
    host_.forgetLogin();
}

void PortGuard::authorised() {
    if (state_ == State::logging_in || state_ == State::shut) {
        state_ = State::opening;
        host_.openPort();
    } else if (state_ == State::open_all_the_same) {
        state_ = State::open;
        host_.warn(false);
    }
}

void PortGuard::failed() {
    if (!is_on_) return; // the login that was under way when it was switched off
    if (action_ == dot1x_open_port) return openAllTheSame();
    state_ = State::shut;
    host_.shutPort();
    host_.warn(true);
}

void PortGuard::nobodyAsks() {
    if (action_ == dot1x_open_port) openAllTheSame();
}

void PortGuard::openAllTheSame() {
    host_.tellWhenNobodyAsks(false);
    if (state_ == State::open_all_the_same) return;
    const bool is_open = state_ == State::open;
    state_ = State::open_all_the_same;
    if (!is_open) host_.openPort();
}

void PortGuard::settingsChanged(bool is_on, Dot1xFailure action) {
    is_on_ = is_on;
    action_ = action;
    if (state_ == State::link_down) return;
    if (is_on) {
        host_.shutPort();
        return startLogin();
    }
    host_.logOff();
    host_.warn(false);
    state_ = State::opening;
    host_.openPort();
}

} // namespace vireo
