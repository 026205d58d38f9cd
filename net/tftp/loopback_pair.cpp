#include "net/sockets/socket.h"
#include "net/tftp/tftp_client.h"

namespace vireo {

// The listener hears only the card itself, and lives as long as this call: nobody else can be the one who
// connects.
int ztConnectOverLoopback(int descriptors[2]) {
    constexpr int backlog = 5;
    const int listener = socket(family_ipv4, socket_stream, 0);
    descriptors[0] = -1;
    descriptors[1] = socket(family_ipv4, socket_stream, 0);
    sockaddr_in here = ipv4Address(loopback_ipv4, 0);
    int length = sizeof here;
    if (bind(listener, &here) == 0 && listen(listener, backlog) == 0 &&
        getsockname(listener, reinterpret_cast<sockaddr*>(&here), &length) == 0 &&
        connect(descriptors[1], &here) == 0)
        descriptors[0] = accept(listener, nullptr, nullptr);
    if (listener >= 0) close(listener);
    if (descriptors[0] >= 0) return 0;
    if (descriptors[1] >= 0) close(descriptors[1]);
    descriptors[1] = -1;
    return -1;
}

} // namespace vireo
