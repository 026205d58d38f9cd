/*
 * Gives each accepted application, up to twelve at a time, a `ProxyConnection` and a task to run
 * it. `connections_` lists the running ones, so that a lost network or a changed setting can stop
 * those it concerns. A connection leaves the list and is deleted by its own task, once `run` has
 * returned.
 */
#include "security/ssl_proxy.h"

#include "net/sockets/socket.h"
#include "platform/task.h"
#include "security/local_server.h"
#include "security/proxy_connection.h"
#include "security/secure_storage.h"
#include "settings/ipv6.h"

#include <algorithm>
#include <memory>

namespace vireo {

namespace {

constexpr size_t most_connections = 12;
constexpr uint8_t no_slot = 10;

class SslProxy final : public LocalServer {
public:
    SslProxy() : LocalServer(ssl_proxy_port) {}

private:
    void accepted(int application) override;
    void networkGone() override {
        stop([](const ProxyConnection&) { return true; });
    }
    void follow(Waiter& waiter) override {
        waiter.follow({key_device_certificate, key_trusted_ca, key_ipv6_protocol});
    }
    void onChange(const Notification& change) override {
        // Certificate or trust: a TLS connection keeps the context of its start, so it is stopped
        // rather than left on the old one.
        if (change.key != key_ipv6_protocol) return stop(&ProxyConnection::speaksTls);
        if (change.value != 1) stop(&ProxyConnection::isOverIpv6);
    }
    template<class Concerns>
    void stop(Concerns concerns) {
        for (ProxyConnection* connection : connections_)
            if (std::invoke(concerns, *connection)) connection->stop();
    }

    std::vector<ProxyConnection*> connections_; // each belongs to its task
    ProxyTrust trust_;
};

void SslProxy::accepted(int application) {
    // The thirteenth application gets one byte, `no_slot`, and is closed before a task or an
    // object is spent on it.
    if (connections_.size() == most_connections) {
        send(application, &no_slot, 1, 0);
        close(application);
        return;
    }
    constexpr int priority = 70, stack_size = 0x10000;
    auto* connection = connections_.emplace_back(new ProxyConnection(application, trust_));
    const auto serve = [this, connection] {
        connection->run();
        std::erase(connections_, connection);
        delete connection;
    };
    if (taskSpawn("tSslProx", priority, 0, stack_size, serve) != -1) return;
    // Without a task nobody else would take the entry back, so it is removed and deleted here.
    connections_.pop_back();
    delete connection;
}

} // namespace

int initSslProxy() {
    // The proxy is launched only if the route check has started; a failure of either gives -1.
    return startRouteCheck() == 0 && (new SslProxy)->launch("tSslProx", 0x10000) == 0 ? 0 : -1;
}

} // namespace vireo
