#pragma once

// The least that a program must do to serve the HTTP kit's pages over TCP: one task, non-blocking sockets, and the
// kit's hooks for buffers, output and wake-ups. On 127.0.0.1 only.

#include "kits/http/secondary.h"
#include "kits/http/server.h"

#include <cstdint>

namespace http {

struct EwaNetHandle {
    int socket = -1;
    EwsConnection* kit = nullptr; // null once the kit has let go
    EwaNetBuffer* output = nullptr;
    uint32_t events = 0; // that the socket is watched for
    int64_t idle_since = 0;
};

} // namespace http

namespace demo {

struct HostOptions {
    uint16_t port = 0;         // 0: any free one
    uint16_t printer_port = 0; // a second web server, to which /printer/ is forwarded; 0: none
    int idle_seconds = 60;
};

// The hooks that the host supplies; the program adds its own before it calls ewsInit.
http::Hooks hostHooks();

// Opens the port and returns its number, or 0 on failure. After ewsInit.
uint16_t openHost(const HostOptions& options);

// Serves until the process is told to end.
void serve();

// The URL hook that forwards to the printer's server.
const char* printerHook(http::EwsContext* context, const char* path);

} // namespace demo
