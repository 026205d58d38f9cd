#pragma once

// A directory tree into which the card logs in as a print server. It has a connection to each server of the tree that somebody here
// needs, and ends it when nobody holds it any more.
//
//     if (const Tree::Server server = tree.logIn(u"CN=QRA123456.O=LAB", address))
//         if (const auto queue = tree.find(u"CN=LASER.O=LAB", server)) ...

#include "printsvc/netware/directory.h"

#include <memory>

namespace vireo {

class Tree {
public:
    using Server = std::shared_ptr<DirectoryServer>;

    explicit Tree(FileServer::Wait wait) : wait_(std::move(wait)) {}

    // Null when they fail: `status` tells why. Whoever is logged in proves to further servers who he is, without his password. The login
    // lasts as long as any of these connections.
    Server logIn(const TreeName& print_server, const sockaddr_nw& address);
    Server connect(const sockaddr_nw& address);
    NetwareStatus status() const { return status_; }
    uint32_t completion() const { return completion_; } // of the directory, with that status

    struct Place {
        Server server;
        uint32_t number;
    };
    std::optional<Place> find(const TreeName& name, const Server& asked); // on whichever server it is
    Server connectTo(const TreeName& server, const Server& asked);

private:
    using Open = Server (Tree::*)(const sockaddr_nw& address);
    std::optional<Place> follow(Server server, const TreeName& name, ResolveFlags flags, Open open);
    Server open(const sockaddr_nw& address);
    Server known(const sockaddr_nw& address) const;
    Server fail(const Server& server, NetwareStatus status);

    std::string keyOf(const Server& server);
    bool logInWith(const Place& own, std::string_view own_key, std::string_view server_key,
                   std::string_view password);
    bool changePassword(const Place& own);
    Server authenticate(const Place& own, std::string_view server_key);

    FileServer::Wait wait_;
    std::vector<std::weak_ptr<DirectoryServer>> servers_; // where the card is logged in
    TreeName name_;                                       // its own
    TreeIdentity identity_;
    std::string credential_;
    NetwareStatus status_ = netware_starts;
    uint32_t completion_ = 0;
};

} // namespace vireo
