#pragma once

// Asks an HTTP server one thing, and waits for the whole answer. For tasks that may wait; the web server's may not.
//
//     const HttpAnswer answer = httpAsk(printer, {.path = "/qv/device/tab_info.qvx"}, 30'000);
//     if (answer.status == 200) parse(answer.body);

#include "net/sockets/socket_address.h"

#include <string>

namespace vireo {

struct HttpQuestion {
    const char* method = "GET";
    std::string path;
    std::string headers = {}; // whole lines, each with "\r\n"
    std::string body = {};    // its length is told when there is one
    uint16_t own_port = 0;    // that the connection leaves from; 0: any
};

struct HttpAnswer {
    int status = -1; // none came, or not in time
    std::string body;
};

inline constexpr size_t longest_http_answer = 65536; // what is longer counts as none

HttpAnswer httpAsk(const sockaddr_storage& server, const HttpQuestion& question, int milliseconds);

// A server that the printer has within the card: the value of its key (settings/proxy.h).
sockaddr_storage loopbackServer(uint32_t place);

} // namespace vireo
