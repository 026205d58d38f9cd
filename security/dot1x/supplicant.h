#pragma once

// The state machine of IEEE 802.1X for the side that logs in, without sockets, settings or a clock: whoever has it says what
// happened and how seconds pass, and does what it asks for.

#include "security/dot1x/eapol.h"
#include "settings/dot1x.h"

namespace vireo {

struct SupplicantPeriods {
    uint32_t held = 60, auth = 30, start = 30, max_start = 3;
    bool needs_authentication = true;
};

// What the state machine asks for.
class SupplicantHost {
public:
    virtual ~SupplicantHost() = default;
    virtual SupplicantPeriods periods() = 0;
    virtual void sendStart() = 0;
    virtual void sendLogoff() = 0;
    virtual void sendIdentity(uint8_t identifier) = 0;
    virtual void answer(const EapPacket& request) = 0; // a method's
    virtual void forgetMethods() = 0;                  // the exchange is over
    virtual void nobodyAsked() = 0;                    // some time after a start, when that was to be told
};

class Supplicant {
public:
    explicit Supplicant(SupplicantHost& host) : host_(host) {}

    // What can happen
    void enable(bool on); // the link, with 802.1X on
    void initialise();    // start anew
    void setLoggedOn(bool on);
    void receive(const EapPacket& packet);
    void methodCompleted() { method_complete_ = true; }
    void tellWhenNobodyAsks(bool on); // starts at once to find out
    void second();

    SupplicantState state() const { return state_; }
    bool isEnabled() const { return enabled_; }
    bool isLoggedOn() const { return logged_on_; }
    bool isAuthorised() const { return authorised_; }
    bool isInProgress() const {
        return state_ == supplicant_connecting || state_ == supplicant_authenticating ||
               state_ == supplicant_acquired;
    }
    bool hasFailed() const { return enabled_ && !authorised_ && !isInProgress(); }
    bool waits() const { return start_when_ || auth_while_ || held_while_ || ask_by_; } // for a second to pass

private:
    void update();
    bool step(); // false: no transition is due
    void enter(SupplicantState state);
    bool go(SupplicantState state) { return enter(state), true; }

    SupplicantHost& host_;
    SupplicantState state_ = supplicant_disconnected;
    bool authorised_ = false, enabled_ = false, initialise_ = false, logged_on_ = false, logoff_sent_ = false;
    bool identity_asked_ = false, method_asked_ = false, success_ = false, failure_ = false;
    bool needs_authentication_ = true;
    bool method_began_ = false, method_complete_ = false; // in this exchange
    bool tells_when_nobody_asks_ = false;
    uint32_t start_when_ = 0, auth_while_ = 0, held_while_ = 0, ask_by_ = 0; // seconds left
    uint32_t starts_ = 0;
    EapPacket request_; // the one in hand
};

} // namespace vireo
