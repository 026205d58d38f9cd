#include "security/local_server.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "net/sockets/socket.h"
#include "platform/errors.h"
#include "platform/task.h"
#include "settings/addresses.h"
#include "settings/certificates.h"
#include "settings/system.h"

#include <utility>

namespace vireo {

static constexpr LogCode report_no_port = 0x5C000DA4;

void setBuffers(int connection) {
    for (const int buffer : {socket_option::send_buffer, socket_option::receive_buffer})
        setsockopt(connection, socket_option::level, buffer, local_buffer_size);
    setsockopt(connection, tcp_option::level, tcp_option::no_delay, 1);
}

int LocalServer::launch(const char* task, int stack_size) {
    constexpr int priority = 70;
    return taskSpawn(task, priority, 0, stack_size, [this] { run(); }) == -1 ? -1 : 0;
}

void LocalServer::openListener() {
    closeListener();
    if (ended_ || !loamKeyTcpConfigTCPIPState.get()) return;
    constexpr int backlog = 12;
    const sockaddr_in here = ipv4Address(key_proxy_loopback_only.get() ? loopback_ipv4 : any_ipv4, port_);
    listener_ = socket(family_ipv4, socket_stream, 0);
    setsockopt(listener_, socket_option::level, socket_option::reuse_address, 1);
    if (bind(listener_, &here) == 0 && listen(listener_, backlog) == 0) return;
    logError(report_no_port, "TCP port %d cannot be opened (error %d)", port_, errno);
    closeListener();
}

void LocalServer::closeListener() {
    if (listener_ >= 0) vireo::close(std::exchange(listener_, -1));
}

void LocalServer::notice(const Notification& change) {
    switch (change.key) {
    case loamKeyTcpConfigTCPIPState:
        if (change.value == 1 && listener_ >= 0) return;
        openListener();
        if (change.value != 1) networkGone();
        return;
    case key_proxy_loopback_only:
        return openListener();
    case key_shutdown_applications:
        ended_ = true;
        closeListener();
        networkGone();
        dmIncrement(key_applications_stopped, 1);
        return;
    default:
        return onChange(change);
    }
}

void LocalServer::run() {
    Waiter waiter{loamKeyTcpConfigTCPIPState, key_proxy_loopback_only, key_shutdown_applications};
    follow(waiter);
    openListener();
    while (true) {
        waiter.toRead(listener_);
        addTo(waiter);
        waiter.wait();
        serve(waiter);
        if (waiter.canRead(listener_)) {
            const int connection = accept(listener_, nullptr, nullptr);
            if (connection >= 0) accepted(connection);
        }
        for (Notification change; waiter.next(&change);)
            notice(change);
    }
}

} // namespace vireo
