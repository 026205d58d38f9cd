#include "security/dot1x/supplicant.h"

namespace vireo {

static constexpr uint32_t patience_for_a_question = 10; // seconds

void Supplicant::enable(bool on) {
    enabled_ = on;
    update();
}

void Supplicant::initialise() {
    initialise_ = true;
    update();
}

void Supplicant::setLoggedOn(bool on) {
    logged_on_ = on;
    update();
}

void Supplicant::tellWhenNobodyAsks(bool on) {
    tells_when_nobody_asks_ = on;
    ask_by_ = 0;
    if (on) start_when_ = 0;
    update();
}

void Supplicant::second() {
    for (uint32_t* timer : {&start_when_, &auth_while_, &held_while_})
        if (*timer) --*timer;
    const bool nobody_asked = ask_by_ == 1;
    if (ask_by_) --ask_by_;
    update();
    if (nobody_asked) host_.nobodyAsked();
}

void Supplicant::receive(const EapPacket& packet) {
    request_ = packet;
    switch (packet.code) {
    case eap_request:
        if (packet.type == eap_identity) {
            identity_asked_ = true;
            ask_by_ = 0;
        } else if (packet.type >= eap_md5) {
            method_asked_ = true;
        }
        break;
    case eap_success:
        // Whoever was asked by a method wants to know that this method has succeeded.
        success_ = !method_began_ || method_complete_;
        break;
    case eap_failure:
        failure_ = true;
        break;
    default:
        break;
    }
    update();
    request_.data = {}; // the frame's
}

void Supplicant::update() {
    const SupplicantState before = state_;
    while (step())
        ;
    const bool was_at_it = before == supplicant_authenticating && state_ != supplicant_authenticating &&
                           state_ != supplicant_authenticated;
    if (was_at_it || (before == supplicant_authenticated && state_ != before)) host_.forgetMethods();
}

bool Supplicant::step() {
    if (initialise_ || !enabled_) {
        initialise_ = false;
        if (state_ != supplicant_disconnected) return go(supplicant_disconnected);
        if (!enabled_) return false;
    }
    if (!logged_on_ && !logoff_sent_) return go(supplicant_logoff);
    if (logged_on_ && !logoff_sent_) {
        if (failure_) return go(supplicant_held);
        if (success_) return go(supplicant_authenticated);
    }
    switch (state_) {
    case supplicant_logoff:
        return logged_on_ && go(supplicant_disconnected);
    case supplicant_disconnected:
        needs_authentication_ = host_.periods().needs_authentication;
        return go(supplicant_connecting);
    case supplicant_held:
        if (held_while_ == 0) return go(supplicant_connecting);
        return identity_asked_ && go(supplicant_acquired);
    case supplicant_authenticated:
        return identity_asked_ && go(supplicant_acquired);
    case supplicant_connecting:
        if (identity_asked_) return go(supplicant_acquired);
        if (start_when_ > 0) return false;
        if (starts_ < host_.periods().max_start) return go(supplicant_connecting);
        return go(needs_authentication_ ? supplicant_disconnected : supplicant_authenticated);
    case supplicant_acquired:
    case supplicant_authenticating:
        if (identity_asked_) return go(supplicant_acquired);
        if (method_asked_) return go(supplicant_authenticating);
        return auth_while_ == 0 && go(supplicant_connecting);
    }
    return false;
}

void Supplicant::enter(SupplicantState state) {
    state_ = state;
    const SupplicantPeriods periods = host_.periods();
    switch (state) {
    case supplicant_logoff:
        logoff_sent_ = true;
        authorised_ = false;
        return host_.sendLogoff();
    case supplicant_disconnected:
        success_ = failure_ = logoff_sent_ = authorised_ = method_began_ = method_complete_ = false;
        identity_asked_ = method_asked_ = false;
        starts_ = start_when_ = auth_while_ = held_while_ = ask_by_ = 0;
        return;
    case supplicant_held:
        held_while_ = periods.held;
        success_ = failure_ = authorised_ = method_began_ = method_complete_ = false;
        return;
    case supplicant_authenticated:
        success_ = failure_ = method_began_ = method_complete_ = false;
        start_when_ = auth_while_ = ask_by_ = 0;
        authorised_ = true;
        return;
    case supplicant_connecting:
        start_when_ = periods.start;
        auth_while_ = 0;
        ++starts_;
        identity_asked_ = method_began_ = method_complete_ = false;
        if (tells_when_nobody_asks_) ask_by_ = patience_for_a_question;
        return host_.sendStart();
    case supplicant_acquired:
        auth_while_ = periods.auth;
        starts_ = start_when_ = held_while_ = 0;
        identity_asked_ = method_asked_ = method_began_ = method_complete_ = false;
        return host_.sendIdentity(request_.identifier);
    case supplicant_authenticating:
        auth_while_ = periods.auth;
        method_asked_ = false;
        method_began_ = true;
        return host_.answer(request_);
    }
}

} // namespace vireo
