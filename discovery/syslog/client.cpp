#include "discovery/syslog/client.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "discovery/syslog/printer_kind.h"
#include "discovery/syslog/syslog.h"
#include "net/ipconfig/device_facts.h"
#include "net/sockets/socket.h"
#include "settings/addresses.h"
#include "settings/printing.h"
#include "texts/texts.h"

#include <algorithm>
#include <utility>

namespace vireo {

namespace {

constexpr uint16_t syslog_port = 514;
constexpr int safe_inheriting_mutex = 13; // as the network's lock (net/stack/network_lock.cpp)
constexpr size_t longest_latest_message = 254;
constexpr LogCode report_running = 0x8B010001, report_not_running = 0x8B010002;

// They keep the record of the latest message up to date, and tell the server nothing new.
bool isOnlyRecorded(uint16_t message) {
    return message == syslog_busy || message == syslog_idle;
}

// Anybody on the network can cause these, as often as he likes.
bool isCausedByAnybody(uint16_t message) {
    return message == syslog_access_denied || message == syslog_connection_aborted ||
           message == syslog_password_failed || message == syslog_authentication_failed;
}

} // namespace

TcpSyslog::TcpSyslog() : semSyslogFormat_(semMCreate(safe_inheriting_mutex)) {}

// ------------------------------------------------------------------------------------------------------ starting, ending

int TcpSyslog::tcpSyslogInitialize() {
    if (dmGetUint32D(key_tcp_ip_state, 0) == 0) return -1;
    {
        SemaphoreLock lock(semSyslogFormat_);
        if (running_) {
            logInfo(report_running, "the syslog client runs already");
            return 0;
        }
        running_ = bSyslogMakeup_ = true;
        started_ = tick64Get();
        minute_ = messages_this_minute_ = caused_by_anybody_ = 0;
        counters_ = {};
        std::fill(std::begin(last_), std::end(last_), "");
    }
    tcpSyslogMakeupForMissedMessages();
    return 0;
}

void TcpSyslog::tcpSyslogExit() {
    if (running_)
        tcpSyslogFormat(0, syslog_ended);
    else
        logInfo(report_not_running, "the syslog client does not run");
    SemaphoreLock lock(semSyslogFormat_);
    stSysLogMsg_.clear();
    running_ = false;
}

// ------------------------------------------------------------------------------------------------------------ a message

uint32_t TcpSyslog::setting(Key key, uint32_t otherwise) {
    uint32_t value;
    if (dmGet(key, &value) >= 0) return value;
    ++counters_.errors;
    return otherwise;
}

// The address stays when somebody pulls the cable out, but nothing arrives.
static bool isLinked() {
    return dmGetUint32D(key_interface_state, interface_up) == interface_up;
}

// A fall-back address leads to no other network, and soon gives way to one that does.
static bool isOutOfReach(uint32_t server) {
    const ConfigMethod method = key_method_in_effect.find().value_or(method_none);
    return server != any_ipv4 && (method == method_auto_ip || method == method_default_ip) &&
           ((key_ip_address.get() ^ server) & key_subnet_mask.get()) != 0;
}

SyslogSettings TcpSyslog::readSettings() {
    const SyslogSettings otherwise;
    const uint32_t server = setting(key_syslog_server, otherwise.server);
    const bool ipv4_is_up = setting(loamKeyTcpConfigTCPIPState, otherwise.network_up) == 1;
    return {.server = server,
            .enabled = setting(key_syslog_enabled, otherwise.enabled) != 0,
            .network_up = ipv4_is_up && isLinked() && !isOutOfReach(server),
            .limit = setting(key_syslog_limit, otherwise.limit),
            .threshold = setting(key_syslog_threshold, otherwise.threshold),
            .facility = setting(key_syslog_facility, otherwise.facility)};
}

// The data store is read before and written after the lock is held: its own lock comes first.
int TcpSyslog::tcpSyslogFormat(unsigned printer_port, uint16_t message, const SyslogArguments& arguments) {
    if (!running_ && tcpSyslogInitialize() < 0) return 0;
    const auto ports = static_cast<unsigned>(tcpGetPorts());
    const bool known = printer_port < ports && message < syslog_message_count;
    if (printer_port >= ports) printer_port = 0;
    if (message >= syslog_message_count) message = syslog_server_text;
    const SyslogSettings settings = readSettings();
    const SyslogLine line =
        composeSyslogLine({.facility = settings.facility,
                           .printer_port = ports > 1 ? static_cast<int>(printer_port) + 1 : 0,
                           .device = printerKind(printer_port).device},
                          message, arguments);
    int sent = 0;
    {
        SemaphoreLock lock(semSyslogFormat_);
        ++counters_.calls;
        if (!known) ++counters_.errors;
        if (line.text == last_[printer_port]) {
            ++counters_.repeated;
        } else if (!isOnlyRecorded(message)) {
            last_[printer_port] = line.text;
            sent = send(settings, message, line.text);
        }
    }
    if (syslogRow(message).recorded)
        dmSetString(key_latest_message, line.text.substr(line.header, longest_latest_message).c_str(),
                    static_cast<int>(printer_port));
    return sent;
}

int TcpSyslog::send(const SyslogSettings& settings, uint16_t message, const std::string& line) {
    switch (tcpSyslogFilter(settings, message)) {
    case Filter::pass:
        return std::max(tcpSyslogUDP(settings.server, line), 0);
    case Filter::hold:
        if (message != syslog_server_text) keepForLater(line);
        return 0;
    default:
        return 0;
    }
}

// Severity comes before the network's state, so that nothing unwanted is kept for later.
TcpSyslog::Filter TcpSyslog::tcpSyslogFilter(const SyslogSettings& settings, uint16_t message) {
    if (!settings.wanted()) return ++counters_.switched_off, Filter::drop;
    if (static_cast<uint32_t>(syslogRow(message).severity) > settings.threshold)
        return ++counters_.unimportant, Filter::drop;
    if (!settings.network_up) return ++counters_.switched_off, Filter::hold;
    countMinutes();
    if (isTooMany(settings.limit, message)) return ++counters_.too_many, Filter::drop;
    return Filter::pass;
}

// Half of the lines are kept for what the device itself has to say: no stranger hides that the paper is out.
bool TcpSyslog::isTooMany(uint32_t limit, uint16_t message) {
    if (limit == 0) return false;
    if (isCausedByAnybody(message) && ++caused_by_anybody_ > (limit + 1) / 2) return true;
    return ++messages_this_minute_ > limit;
}

void TcpSyslog::countMinutes() {
    const uint64_t minute = (tick64Get() - started_) / (60 * static_cast<uint64_t>(sysClkRateGet()));
    if (minute != minute_) messages_this_minute_ = caused_by_anybody_ = 0;
    minute_ = minute;
}

int TcpSyslog::tcpSyslogUDP(uint32_t server, const std::string& line) {
    const int descriptor = socket(family_ipv4, socket_datagram, 0);
    if (descriptor < 0) return ++counters_.errors, -1;
    const sockaddr_in to = ipv4Address(server, syslog_port);
    const int sent = sendto(descriptor, line.data(), static_cast<int>(line.size()), message_no_wait,
                            reinterpret_cast<const sockaddr*>(&to), sizeof to);
    close(descriptor);
    ++(sent < 0 ? counters_.errors : counters_.sent);
    return sent;
}

// ------------------------------------------------------------------------------------------------------ missed messages

void TcpSyslog::keepForLater(const std::string& line) {
    bSyslogMakeup_ = true;
    if (std::find(stSysLogMsg_.begin(), stSysLogMsg_.end(), line) != stSysLogMsg_.end()) return;
    if (stSysLogMsg_.size() == most_missed) stSysLogMsg_.pop_front();
    stSysLogMsg_.push_back(line);
}

void TcpSyslog::tcpSyslogMakeupForMissedMessages() {
    if (!readSettings().network_up) return;
    bool sent = false;
    if (bSyslogMakeup_) {
        sent = tcpSyslogFormat(0, syslog_started) > 0;
        for (unsigned port = 0; port < static_cast<unsigned>(tcpGetPorts()); ++port)
            sent |= reportPrinter(port);
    }
    sent |= sendMissed();
    if (sent) bSyslogMakeup_ = false;
    if (readSettings().wanted() && !std::exchange(knows_languages_, true) && !nlsFullLanguageSupport())
        tcpSyslogFormat(0, syslog_warning, {nlsGetString(text_languages_missing)});
}

bool TcpSyslog::reportPrinter(unsigned port) {
    const auto state = [port](Key key) { return dmGetUint32D(key, 0, static_cast<int>(port)) != 0; };
    bool sent = tcpSyslogFormat(port, syslog_powered_up) > 0;
    if (state(key_printer_toner_low)) sent |= tcpSyslogFormat(port, syslog_toner_low) > 0;
    if (state(key_printer_needs_intervention)) return sent | (tcpSyslogFormat(port, syslog_offline) > 0);
    return sent | (tcpSyslogFormat(port, syslog_ready, {printerKind(port).action}) > 0);
}

// What cannot be sent stays, in order. Between two messages the server's station address may still have to be asked for, and
// the stack keeps only a few datagrams for that long. The network or the server may go meanwhile.
bool TcpSyslog::sendMissed() {
    bool sent = false;
    for (size_t next = 0;; taskDelay(1)) {
        const SyslogSettings settings = readSettings();
        if (!settings.wanted() || !settings.network_up) return sent;
        SemaphoreLock lock(semSyslogFormat_);
        if (next >= stSysLogMsg_.size()) return sent;
        if (tcpSyslogUDP(settings.server, stSysLogMsg_[next]) > 0) {
            stSysLogMsg_.erase(stSysLogMsg_.begin() + static_cast<ptrdiff_t>(next));
            sent = true;
        } else {
            ++next;
        }
    }
}

} // namespace vireo
