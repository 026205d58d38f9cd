#pragma once

// What decides about each message: who gets it, whether it is wanted, and what happens while the network is down.

#include "datastore/log/syslog.h"
#include "discovery/syslog/messages.h"
#include "platform/semaphore.h"
#include "settings/syslog.h"

#include <deque>

namespace vireo {

// Also what the client is told to do, read anew for each message.
struct SyslogSettings {
    uint32_t server = 0; // its IPv4 address; 0: none
    bool enabled = true, network_up = true;
    uint32_t limit = 10; // messages a minute; 0: any number
    uint32_t threshold = 8;
    uint32_t facility = 6;

    bool wanted() const { return server != 0 && enabled && threshold < syslog_threshold_off; }
};

struct SyslogCounters {
    uint32_t calls = 0, sent = 0, errors = 0;
    uint32_t switched_off = 0, unimportant = 0, repeated = 0, too_many = 0; // not sent
};

class TcpSyslog {
public:
    TcpSyslog();
    TcpSyslog(const TcpSyslog&) = delete;

    // Starts the client when it does not run. What `tcpSyslogFormatC` does.
    int tcpSyslogFormat(unsigned printer_port, uint16_t message, const SyslogArguments& arguments = {});

    int tcpSyslogInitialize(); // 0, or -1 while TCP/IP is switched off
    void tcpSyslogExit();

    // After a start, and after the network was down, the server is told once how the device and its printers are, and what it
    // missed; the first time also that languages are missing. Nothing happens when none of it is owed, the network is still
    // down, or its address is a fall-back that does not lead to the server.
    void tcpSyslogMakeupForMissedMessages();
    void oweMakeup(bool owed) { bSyslogMakeup_ = owed; }

    const SyslogCounters& counters() const { return counters_; }

    static constexpr size_t most_missed = 100; // the oldest gives way

private:
    enum class Filter { pass, hold, drop };

    Filter tcpSyslogFilter(const SyslogSettings& settings, uint16_t message);
    bool isTooMany(uint32_t limit, uint16_t message);
    int tcpSyslogUDP(uint32_t server, const std::string& line);
    int send(const SyslogSettings& settings, uint16_t message, const std::string& line);
    void keepForLater(const std::string& line);
    bool sendMissed();
    bool reportPrinter(unsigned port);
    void countMinutes();
    SyslogSettings readSettings();
    uint32_t setting(Key key, uint32_t otherwise);

    static constexpr int most_ports = 3;
    Semaphore* semSyslogFormat_; // over all that follows
    bool running_ = false;
    bool bSyslogMakeup_ = false;
    bool knows_languages_ = false; // whether some are missing
    std::string last_[most_ports]; // for each printer port, to leave out repetitions
    std::deque<std::string> stSysLogMsg_;
    uint64_t started_ = 0, minute_ = 0; // in ticks; in minutes since
    uint32_t messages_this_minute_ = 0, caused_by_anybody_ = 0;
    SyslogCounters counters_;
};

} // namespace vireo
