#pragma once

// Events for the syslog server. Every service reports with one call, wherever it stands, whether or not a server is
// configured; a product without a syslog client drops the messages. Not to be called with the network's lock held.
//
//     tcpSyslogFormatC(printer_port, syslog_access_denied, client_address);

#include <array>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace vireo {

// The messages, by their numbers. What follows each is what its text asks for; the texts are in
// discovery/syslog/messages.cpp.
enum SyslogMessage : uint16_t {
    syslog_server_text = 0, // any text
    syslog_powered_up = 2,
    syslog_dump_done = 3,          // server, file
    syslog_dump_failed = 4,        // server, error number, its text
    syslog_bad_config_line = 5,    // line number, text
    syslog_access_denied = 6,      // client
    syslog_connection_aborted = 7, // client
    syslog_ready = 9,              // to do what, as the next two
    syslog_busy = 10,              // doing what; only recorded
    syslog_not_ready = 11,
    syslog_offline = 13,
    syslog_paper_out = 15,
    syslog_paper_jam = 16,
    syslog_toner_low = 17,
    syslog_page_punt = 18,
    syslog_memory_out = 19,
    syslog_door_open = 20,
    syslog_output_full = 21,
    syslog_printer_fatal = 23,   // error number
    syslog_interface_fatal = 24, // error number
    syslog_reconfigured = 25,
    syslog_config_fetch_failed = 26, // server, error number, its text
    syslog_name_changed = 27,
    syslog_disconnected = 28,
    syslog_connection_opened = 29,         // client
    syslog_connection_closed = 30,         // client, reason
    syslog_refused_not_ready = 31,         // client, to do what
    syslog_refused_already_connected = 32, // client, to whom
    syslog_started = 33,
    syslog_ended = 34,
    syslog_emergency = 35, // any text, as the next six
    syslog_alert = 36,
    syslog_critical = 37,
    syslog_error = 38,
    syslog_warning = 39,
    syslog_notice = 40,
    syslog_information = 41,
    syslog_debug = 42,                 // four texts
    syslog_configuration_changed = 43, // how
    syslog_password_failed = 44,       // client
    syslog_authentication_failed = 45, // client
    syslog_low_power = 46,
    syslog_wins_registered = 47,       // name, server
    syslog_wins_primary_failed = 48,   // name, server
    syslog_wins_secondary_failed = 49, // name, server
    syslog_wins_default_failed = 50,   // name
    syslog_wins_busy = 51,             // name
    syslog_wins_name_kept = 52,        // name, by which server
    syslog_wins_inconsistent = 53,
    syslog_error_cleared = 54,
    syslog_idle = 55,             // ready to do what; only recorded
    syslog_ipv6_error = 56,       // three texts
    syslog_ipv6_warning = 57,     // three texts
    syslog_security_changed = 58, // front end, user or client
    syslog_ipsec_enabled = 59,
    syslog_ipsec_disabled = 60,
    syslog_kerberos_info = 61,    // three texts
    syslog_kerberos_warning = 62, // three texts
    syslog_kerberos_error = 63,   // four texts
    syslog_snmpv3_user_created = 64,
    syslog_snmpv3_user_deleted = 65,
    syslog_set_community = 66, // is set; the next: is not
    syslog_no_set_community = 67,
    syslog_get_community = 68,
    syslog_no_get_community = 69,
    syslog_admin_password_changed = 70,
    syslog_dot1x_user_created = 71,
    syslog_ca_modified = 72,
    syslog_own_certificate_modified = 73,
    syslog_identity_installed = 74,
    syslog_identity_deleted = 75,
    syslog_ca_installed = 76,
    syslog_ca_deleted = 77,
    syslog_security_reset = 78,
    syslog_message_count = 79
};

// A text or a number, for as long as the call takes. A null text is an empty one.
class SyslogArgument {
public:
    SyslogArgument(std::nullptr_t = nullptr) {}
    SyslogArgument(const char* text) : text_(text ? text : "") {}
    SyslogArgument(const std::string& text) : text_(text) {}
    SyslogArgument(std::integral auto number) : number_(static_cast<int64_t>(number)), is_number_(true) {}

    std::string text() const { return is_number_ ? std::to_string(number_) : std::string(text_); }

private:
    std::string_view text_;
    int64_t number_ = 0;
    bool is_number_ = false;
};
using SyslogArguments = std::array<SyslogArgument, 4>;

// Sends a message about a printer port (0: the first). A few lines of text at most leave the card at once; what cannot be
// sent because the network is down is kept for later. Returns the number of bytes sent, 0 when nothing was. `errno` stays.
int tcpSyslogFormatC(unsigned printer_port, uint32_t message, const SyslogArgument& first = {},
                     const SyslogArgument& second = {}, const SyslogArgument& third = {},
                     const SyslogArgument& fourth = {});

// For the client itself.
using SyslogClient = int (*)(unsigned printer_port, uint16_t message, const SyslogArguments& arguments);
void setSyslogClient(SyslogClient client);

} // namespace vireo
