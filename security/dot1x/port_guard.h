#pragma once

// Whether the port stands open, and why: what the link, the login and the settings make of it. Like the supplicant it has no
// socket and no clock.

#include "settings/dot1x.h"
#include "settings/network_port.h"

namespace vireo {

class PortGuardHost {
public:
    virtual ~PortGuardHost() = default;
    virtual void openPort() = 0;
    virtual void shutPort() = 0; // but for 802.1X
    virtual void logIn() = 0;    // from the start
    virtual void logOff() = 0;   // and says so
    virtual void forgetLogin() = 0;
    virtual void warn(bool not_authorised) = 0;
    virtual void tellWhenNobodyAsks(bool on) = 0;
};

class PortGuard {
public:
    enum class State { link_down = 1, logging_in, opening, shut, open, open_all_the_same };

    explicit PortGuard(PortGuardHost& host) : host_(host) {}

    void setUp(bool is_on, Dot1xFailure action) { is_on_ = is_on, action_ = action; } // before the rest

    void linkShut(); // the driver says: the link is up, and only 802.1X passes
    void linkOpen(); // everything does
    void linkDown();
    void authorised();
    void failed();
    void nobodyAsks();
    void settingsChanged(bool is_on, Dot1xFailure action);

    State state() const { return state_; }

private:
    void startLogin();
    void openAllTheSame();

    PortGuardHost& host_;
    State state_ = State::link_down;
    bool is_on_ = false;
    Dot1xFailure action_ = dot1x_stay_shut;
};

} // namespace vireo
