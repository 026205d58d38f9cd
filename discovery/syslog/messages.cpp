#include "discovery/syslog/messages.h"

#include <cassert>
#include <cstdio>

namespace vireo {

namespace {

constexpr bool yes = true, no = false;
constexpr int facility_codes = 8; // severities

constexpr SyslogRow sSyslogMsg[] = {
    {7, no, "???????"},
    {7, no, "unknown"},
    {4, yes, "powered up"},
    {6, no, "image dump to %s in \"%s\""},
    {3, no, "image dump to %s failed with TFTP error %d: \"%s\""},
    {3, yes, "config file error line: %d %s"},
    {5, no, "connection from %s denied due to access failure"},
    {6, no, "connection with %s aborted "},
    {4, no, "status change"},
    {6, yes, "ready to %s"},
    {6, yes, "%s"},
    {6, yes, "not ready to %s"},
    {6, yes, "busy with other I/O: %s"},
    {3, yes, "offline or intervention needed"},
    {3, yes, "paper problem"},
    {3, yes, "paper out"},
    {3, yes, "paper jam"},
    {4, yes, "toner/ink low"},
    {3, yes, "page punt"},
    {3, yes, "memory out"},
    {3, yes, "cover/door open"},
    {3, yes, "output full"},
    {3, yes, "error: %d"},
    {2, yes, "peripheral fatal error: %d"},
    {2, yes, "network peripheral interface fatal error: %d"},
    {6, no, "interface reconfigured"},
    {3, yes, "TFTP config file fetch from %s failed with TFTP error %d: \"%s\""},
    {6, yes, "system name changed"},
    {4, yes, "peripheral is disconnected"},
    {7, no, "connection open from %s"},
    {7, no, "connection with %s closed due to %s"},
    {7, no, "connection from %s refused because not ready to %s"},
    {7, no, "connection from %s refused because already connected to %s"},
    {7, no, "syslog started"},
    {7, no, "syslog ended"},
    {0, no, "%s"},
    {1, no, "%s"},
    {2, no, "%s"},
    {3, no, "%s"},
    {4, no, "%s"},
    {5, no, "%s"},
    {6, no, "%s"},
    {7, no, "%s %s %s %s"},
    {6, no, "configuration change %s"},
    {6, no, "password attempt failed from %s"},
    {6, no, "authentication failed from %s"},
    {6, no, "peripheral low-power state"},
    {6, no, "registered system name %s with WINS server %s"},
    {4, no, "failed to register system name %s with primary WINS server %s"},
    {4, no, "failed to register system name %s with secondary WINS server %s"},
    {4, no, "failed to register default system name %s with WINS server"},
    {4, no, "WINS: unable to change present system name to default system name %s, system busy"},
    {4, no,
     "WINS: unable to change present system name to default system name %s, system name configured by %s "
     "server"},
    {4, no, "WINS: registration successful, inconsistency with ZT database and WINS server database."},
    {6, no, "error cleared"},
    {6, yes, "ready to %s"},
    {3, no, "IPv6 error: %s %s %s"},
    {4, no, "IPv6 warning: %s %s %s"},
    {6, yes, "Security: Security Configuration modified through the use of %s by %s"},
    {4, no, "Security IPsec: enabled"},
    {4, no, "Security IPsec: disabled"},
    {6, no, "Security Kerberos info: %s %s %s"},
    {4, no, "Security Kerberos warning: %s %s %s"},
    {3, no, "Security Kerberos error: %s %s %s %s"},
    {6, yes, "Security: Snmpv3 user account name is created"},
    {6, yes, "Security: Snmpv3 user account name is deleted"},
    {6, yes, "Security: Snmpv1/v2 set community name is set"},
    {6, yes, "Security: Snmpv1/v2 set community name is not set"},
    {6, yes, "Security: Snmpv1/v2 get community name is set"},
    {6, yes, "Security: Snmpv1/v2 get community name is not set"},
    {6, yes, "Security: Admin password changed"},
    {6, yes, "Security: New user name is created for 802.1x authentication"},
    {6, no, "Security: CA certificate modified"},
    {6, no, "Security: Orvane certificate modified"},
    {4, no, "Security: Identity certificate installed"},
    {4, no, "Security: Identity certificate deleted"},
    {4, no, "Security: CA certificate installed"},
    {4, no, "Security: CA certificate deleted"},
    {4, no, "Security: Security settings reset"},
};
static_assert(std::size(sSyslogMsg) == syslog_message_count);

std::string shortened(const std::string& text) {
    char part[40];
    std::snprintf(part, sizeof part, " %30.30s...", text.c_str());
    return part;
}

// The arguments go where the conversions stand, one after the other, and are only ever text.
std::string expand(std::string_view format, const SyslogArguments& arguments) {
    std::string result;
    size_t next = 0;
    for (size_t i = 0; i < format.size(); ++i) {
        if (format[i] != '%') {
            result += format[i];
            continue;
        }
        ++i; // the letter
        assert(next < arguments.size());
        result += arguments[next++].text();
    }
    return result;
}

std::string serverText(size_t header, const std::string& text) {
    if (header + text.size() < longest_syslog_line) return " " + text;
    return " (Error: String too long)" + shortened(text);
}

std::string messageText(size_t header, std::string_view format, const SyslogArguments& arguments) {
    size_t length = header + format.size();
    for (const SyslogArgument& argument : arguments)
        length += argument.text().size();
    if (length < longest_syslog_line) return expand(format, arguments);
    std::string result(format);
    for (const SyslogArgument& argument : arguments)
        result += shortened(argument.text());
    return result;
}

bool printable(char character) {
    return character >= ' ' && character <= '~';
}

} // namespace

const SyslogRow& syslogRow(uint16_t message) {
    assert(message < syslog_message_count);
    return sSyslogMsg[message];
}

SyslogLine composeSyslogLine(const SyslogOrigin& origin, uint16_t message, const SyslogArguments& arguments) {
    const SyslogRow& row = syslogRow(message);
    char priority[16], port[24] = "";
    std::snprintf(priority, sizeof priority, "<%2u> ",
                  origin.facility * facility_codes + static_cast<uint32_t>(row.severity));
    if (origin.printer_port > 0) std::snprintf(port, sizeof port, "Port [%d]: ", origin.printer_port);

    SyslogLine line{std::string(priority) + port};
    if (message == syslog_server_text) {
        line.text += "server:";
        line.header = line.text.size();
        line.text += serverText(line.header, arguments[0].text());
    } else {
        line.text += std::string(origin.device) + ": ";
        line.header = line.text.size();
        line.text += messageText(line.header, row.format, arguments);
    }
    if (line.text.size() > longest_syslog_line) line.text.resize(longest_syslog_line);
    for (char& character : line.text)
        if (!printable(character)) character = '|';
    return line;
}

} // namespace vireo
