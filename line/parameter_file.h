#pragma once

// The file of settings that a fleet's DHCP or BOOTP server names ("boot file"). Each line is one as telnet takes it. The card fetches
// the file from a TFTP server at every answer of the address server, in a task of its own, and applies it when something about it
// is new. What is wrong with a line goes to the syslog server and to the IPv4 status list; the other lines count all the same.

#include "line/keywords.h"

#include <functional>

namespace vireo {

int parameterFileInit();   // start-up only: the address methods call it from then on
void fetchParameterFile(); // now, or again when a run is under way. Returns at once

inline constexpr size_t largest_parameter_file = 64 * 1024;

// One thing that is wrong with a file. `code` is for the status list, 0 for none.
struct FileProblem {
    uint32_t code;
    bool is_notice;         // and no warning
    std::string text, line; // "TFTP Error Unknown Keyword - Line #", "3: idle-tmeout 5"
};
void applyParameterFile(std::string_view file, LineSession& session,
                        const std::function<void(const FileProblem&)>& report);

} // namespace vireo
