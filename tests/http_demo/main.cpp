// http_demo: a small site with a login, forms, uploads and a server behind it, for real clients.
//
//     http_demo [--port N] [--printer N]     N of --printer: the port of a second web server, seen under /printer/

#include "tests/http_demo/answers.h"
#include "tests/http_demo/tcp_host.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

int main(int count, char** arguments) {
    demo::HostOptions options;
    for (int i = 1; i + 1 < count; i += 2) {
        auto number = static_cast<uint16_t>(std::atoi(arguments[i + 1]));
        if (std::strcmp(arguments[i], "--port") == 0) options.port = number;
        if (std::strcmp(arguments[i], "--printer") == 0) options.printer_port = number;
    }
    demo::startDemo(demo::hostHooks());
    uint16_t port = demo::openHost(options);
    if (port == 0) {
        std::perror("http_demo: cannot open the port");
        return 1;
    }
    http::ewsUrlHookRegisterPosition(demo::printerHook, 1);
    std::printf("http://127.0.0.1:%u/\n", port);
    std::fflush(stdout);
    demo::serve();
    return 0;
}
