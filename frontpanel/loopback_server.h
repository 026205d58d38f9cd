#pragma once

// The same menu for programs in the printer, on the card's own loopback: as a binary protocol (FMP) on TCP 9032, and as pages to
// look at on TCP 9033.

#include "datastore/waiter.h"
#include "frontpanel/flex_session.h"

#include <map>
#include <memory>
#include <string>

namespace vireo {

inline constexpr int session_patience = 600; // seconds until a session that nobody uses is closed unsaved

class MenuSessions {
public:
    explicit MenuSessions(const MenuPageFacts& menu) : menu_(menu) {}
    uint32_t open(); // its handle
    FlexMenuSession* find(uint32_t handle);
    void close(uint32_t handle) { sessions_.erase(handle); }
    void closeAll() { sessions_.clear(); }

    uint64_t nextEnd() const; // the tick when the next one is given up; 0: never
    void closeForgotten();

private:
    struct Entry {
        std::unique_ptr<FlexMenuSession> session;
        uint64_t ends;
    };
    const MenuPageFacts& menu_;
    std::map<uint32_t, Entry> sessions_;
    uint32_t last_handle_ = 0x0F; // smaller ones are commands of the test pages
};

// A protocol takes whole requests from the front of what has come, and gives the answers. False ends the connection.
bool serveFmp(MenuSessions& sessions, std::string& received, std::string& answers);
bool serveTestPages(MenuSessions& sessions, std::string& received, std::string& answers);

class LoopbackServer {
public:
    explicit LoopbackServer(const MenuPageFacts& menu) : sessions_(menu) {}
    ~LoopbackServer();
    LoopbackServer(const LoopbackServer&) = delete;

    void addTo(Waiter& waiter);
    void serve(const Waiter& waiter);

private:
    using Protocol = bool (*)(MenuSessions&, std::string&, std::string&);
    struct Connection {
        int socket;
        Protocol protocol;
        std::string received, answers;
    };
    struct Listener {
        uint16_t port;
        Protocol protocol;
        int socket = -1;
    };
    void openListeners();
    void accept(const Listener& listener);
    bool serve(Connection& connection, const Waiter& waiter);

    Listener listeners_[2] = {{9032, serveFmp}, {9033, serveTestPages}};
    std::vector<Connection> connections_;
    MenuSessions sessions_;
};

} // namespace vireo
