#pragma once

// The exchange with the switch, as a person reads it on the configuration page to see what went wrong.

#include <deque>
#include <string>
#include <vector>

namespace vireo {

enum class LogMessage {
    start_sent,
    identity_asked,
    nak_sent,
    notification_received,
    notification_answered,
    logoff_sent,
    failure_received,
    bad_user,
    bad_password,
    bad_server,
    server_name_error,
    mschap_begins,
    mschap_good,
    mschap_failed,
    gtc_begins,
    gtc_good,
    gtc_failed,
    peap_server_begins,
    peap_server_good,
    tls_server_begins,
    tls_server_good,
    tls_client_begins,
    tls_client_good,
    leap_server_begins,
    leap_server_good,
    leap_client_begins,
    leap_client_good
};

class Dot1xLog {
public:
    void add(LogMessage message);
    void add(const std::string& text);
    void startAnew() { entries_.clear(); }

    std::vector<std::string> lines() const; // of 92 characters at most

private:
    std::deque<std::string> entries_; // the last hundred
};

std::vector<std::string> doxLogPrintInit(); // the card's own, for pages

} // namespace vireo
