// Arguments of messages as a client of the network may choose them. The input is a message's number, a facility, and up to
// four texts that end with a null character.

#include "discovery/syslog/messages.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    if (size < 2) return 0;
    const std::string all(reinterpret_cast<const char*>(data + 2), size - 2);
    SyslogArguments arguments;
    std::string texts[4];
    for (size_t i = 0, from = 0; i < 4 && from < all.size(); ++i) {
        const size_t end = std::min(all.find('\0', from), all.size());
        texts[i] = all.substr(from, end - from);
        arguments[i] = texts[i];
        from = end + 1;
    }
    const auto message = static_cast<uint16_t>(data[0] % syslog_message_count);
    const SyslogLine line = composeSyslogLine({data[1], 0, "printer"}, message, arguments);
    const bool plain =
        std::all_of(line.text.begin(), line.text.end(), [](char c) { return c >= ' ' && c <= '~'; });
    if (!plain || line.text.size() > longest_syslog_line || line.header > line.text.size()) std::abort();
    return 0;
}
