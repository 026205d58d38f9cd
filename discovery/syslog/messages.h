#pragma once

// The texts of the syslog messages, and how a message becomes one line.

#include "datastore/log/syslog.h"

#include <string>

namespace vireo {

inline constexpr size_t longest_syslog_line = 512;

struct SyslogRow {
    int severity;  // 0 emergency to 7 debug
    bool recorded; // as the port's latest message, for people who look at the device
    const char* format;
};
const SyslogRow& syslogRow(uint16_t message); // one below `syslog_message_count`

// Where a line comes from.
struct SyslogOrigin {
    uint32_t facility = 0;
    int printer_port = 0; // 1 and up; 0 when there is only one
    const char* device = "";
};

// A line as it goes to the server: plain text without a line end, whatever the arguments hold. `header` is the length of what
// stands before the message itself. Arguments that would make the line too long are cut.
struct SyslogLine {
    std::string text;
    size_t header = 0;
};
SyslogLine composeSyslogLine(const SyslogOrigin& origin, uint16_t message, const SyslogArguments& arguments);

} // namespace vireo
