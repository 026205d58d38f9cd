#include "frontpanel/loopback_server.h"

#include "net/sockets/socket.h"
#include "platform/task.h"

#include <algorithm>

namespace vireo {

// ------------------------------------------------------------------------------------------------------------ sessions

static uint64_t endOfPatience() {
    return tickIn(session_patience);
}

uint32_t MenuSessions::open() {
    constexpr size_t most_sessions = 16;
    if (sessions_.size() >= most_sessions) return 0;
    sessions_[++last_handle_] = {std::make_unique<FlexMenuSession>(menu_), endOfPatience()};
    return last_handle_;
}

FlexMenuSession* MenuSessions::find(uint32_t handle) {
    const auto found = sessions_.find(handle);
    if (found == sessions_.end()) return nullptr;
    found->second.ends = endOfPatience();
    return found->second.session.get();
}

uint64_t MenuSessions::nextEnd() const {
    uint64_t next = 0;
    for (const auto& [handle, entry] : sessions_)
        next = next ? std::min(next, entry.ends) : entry.ends;
    return next;
}

void MenuSessions::closeForgotten() {
    std::erase_if(sessions_, [](const auto& entry) { return tick64Get() >= entry.second.ends; });
}

// --------------------------------------------------------------------------------------------------------- connections

namespace {

constexpr size_t most_connections = 2;

constexpr char refusal[] = "<html><head><title>PRUI</title></head><body><b>PRUI Connection Manager</b><br>"
                           "<b>Busy.  Max connections exceeded.  Try again later.</b></body></html>\n";

std::string refusalMessage() {
    return "HTTP/1.1 200 OK\r\nCache-Control: no-cache\r\nContent-Length: " +
           std::to_string(sizeof refusal - 1) + "\r\nPragma: no-cache\r\n\r\n" + refusal;
}

} // namespace

LoopbackServer::~LoopbackServer() {
    for (const Listener& listener : listeners_)
        if (listener.socket >= 0) close(listener.socket);
    for (const Connection& connection : connections_)
        close(connection.socket);
}

// A port that cannot be had now is tried again later.
void LoopbackServer::openListeners() {
    constexpr int backlog = 4;
    for (Listener& listener : listeners_) {
        if (listener.socket >= 0) continue;
        const sockaddr_in here = ipv4Address(loopback_ipv4, listener.port);
        const int candidate = socket(family_ipv4, socket_stream, 0);
        if (candidate < 0) continue;
        if (bind(candidate, &here) >= 0 && listen(candidate, backlog) >= 0)
            listener.socket = candidate;
        else
            close(candidate);
    }
}

void LoopbackServer::addTo(Waiter& waiter) {
    openListeners();
    for (const Listener& listener : listeners_)
        if (listener.socket >= 0) waiter.toRead(listener.socket);
    for (const Connection& connection : connections_)
        connection.answers.empty() ? waiter.toRead(connection.socket) : waiter.toWrite(connection.socket);
    if (const uint64_t end = sessions_.nextEnd()) waiter.until(end);
}

void LoopbackServer::accept(const Listener& listener) {
    const int client = vireo::accept(listener.socket, nullptr, nullptr);
    if (client < 0) return;
    if (connections_.size() < most_connections) {
        connections_.push_back({client, listener.protocol, "", ""});
        return;
    }
    const std::string message = refusalMessage();
    send(client, message.data(), int(message.size()), message_no_wait);
    close(client);
}

bool LoopbackServer::serve(Connection& connection, const Waiter& waiter) {
    if (!connection.answers.empty()) {
        if (!waiter.canWrite(connection.socket)) return true;
        const int sent =
            send(connection.socket, connection.answers.data(), int(connection.answers.size()), message_no_wait);
        if (sent > 0) connection.answers.erase(0, size_t(sent));
        return sent > 0;
    }
    if (!waiter.canRead(connection.socket)) return true;
    char piece[4096];
    const int length = recv(connection.socket, piece, sizeof piece, message_no_wait);
    if (length <= 0) return false;
    connection.received.append(piece, size_t(length));
    return connection.protocol(sessions_, connection.received, connection.answers);
}

void LoopbackServer::serve(const Waiter& waiter) {
    std::erase_if(connections_, [&](Connection& connection) {
        const bool goes_on = serve(connection, waiter);
        if (!goes_on) close(connection.socket);
        return !goes_on;
    });
    for (const Listener& listener : listeners_)
        if (listener.socket >= 0 && waiter.canRead(listener.socket)) accept(listener);
    sessions_.closeForgotten();
}

} // namespace vireo
