#include "printsvc/netware/tree.h"

#include "datastore/crypto.h"
#include "printsvc/netware/tree_keys.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vireo {

namespace {

std::string publicKey(const Tree::Place& place) {
    const auto attribute = place.server->attribute(place.number, "Public Key");
    return attribute.values.empty() ? "" : keyInAttribute(attribute.values[0]).value_or("");
}

} // namespace

// ----------------------------------------------------------------------------------------------------------- connections

Tree::Server Tree::fail(const Server& server, NetwareStatus status) {
    status_ = status;
    completion_ = server ? server->directoryCompletion() : 0;
    return {};
}

Tree::Server Tree::open(const sockaddr_nw& address) {
    const auto server = std::make_shared<DirectoryServer>(wait_);
    return server->connect(address) ? server : fail({}, netware_no_answer);
}

Tree::Server Tree::known(const sockaddr_nw& address) const {
    for (const auto& each : servers_) {
        const Server server = each.lock();
        if (server && server->isConnected() && server->address().snw_network == address.snw_network &&
            !std::memcmp(server->address().snw_node, address.snw_node, sizeof address.snw_node))
            return server;
    }
    return {};
}

// A server that does not keep an object names one that does.
std::optional<Tree::Place> Tree::follow(Server server, const TreeName& name, ResolveFlags flags, Open open) {
    for (int steps = 4; server && steps > 0; --steps) {
        const auto place = server->resolve(name, flags);
        if (!place) {
            fail(server, netware_name_not_found);
            return {};
        }
        if (!place->elsewhere) return Place{server, place->number};
        sockaddr_nw next = *place->elsewhere;
        next.snw_frame_type = server->address().snw_frame_type;
        server = (this->*open)(next);
    }
    return {};
}

std::optional<Tree::Place> Tree::find(const TreeName& name, const Server& asked) {
    return follow(asked, name, find_anywhere, &Tree::connect);
}

Tree::Server Tree::connectTo(const TreeName& server, const Server& asked) {
    const auto place = find(server, asked);
    if (!place) return {};
    for (const std::string& value : place->server->attribute(place->number, "Network Address").values) {
        auto address = DirectoryReader{value}.address();
        if (!address) continue;
        address->snw_frame_type = asked->address().snw_frame_type;
        return connect(*address);
    }
    return fail(place->server, netware_name_not_found);
}

Tree::Server Tree::connect(const sockaddr_nw& address) {
    if (const Server server = known(address)) return server;
    const Server server = open(address);
    if (!server) return {};
    const auto own = server->resolve(name_, find_here);
    if (!own || own->elsewhere) return fail(server, netware_not_in_tree);
    const std::string key = keyOf(server);
    return key.empty() ? nullptr : authenticate({server, own->number}, key);
}

// ------------------------------------------------------------------------------------------------------------------ login

// The server's own; empty when it fails.
std::string Tree::keyOf(const Server& server) {
    constexpr uint32_t version = 1;
    const auto answer = server->askDirectory(get_server_address, {}, version);
    if (!answer) return fail(server, netware_server_has_no_name), "";
    const auto place = follow(server, DirectoryReader{*answer}.name(), find_anywhere, &Tree::open);
    if (!place) return "";
    const std::string key = publicKey(*place);
    if (key.empty()) fail(place->server, netware_server_has_no_key);
    return key;
}

Tree::Server Tree::logIn(const TreeName& print_server, const sockaddr_nw& address) {
    if (!netware_ciphers) return fail({}, netware_no_tree);
    std::erase_if(servers_, [](const auto& each) {
        const Server server = each.lock();
        return !server || !server->isConnected();
    });
    if (name_ == print_server && !servers_.empty()) return connect(address);
    name_ = print_server;
    const Server server = open(address);
    if (!server) return {};
    const auto own = follow(server, name_, find_to_log_in, &Tree::open);
    if (!own) return fail(server, netware_not_in_tree);
    const std::string own_key = publicKey(*own);
    if (own_key.empty()) return fail(own->server, netware_server_has_no_key);
    const std::string server_key = keyOf(own->server);
    if (server_key.empty()) return {};
    if (!logInWith(*own, own_key, server_key, printServerPassword())) {
        if (!logInWith(*own, own_key, server_key, "")) return fail(own->server, netware_no_tree);
        if (!changePassword(*own)) return fail(own->server, netware_tree_password_not_changed);
    }
    return authenticate(*own, server_key);
}

bool Tree::logInWith(const Place& own, std::string_view own_key, std::string_view server_key,
                     std::string_view password) {
    const auto question = own.server->askDirectory(begin_login, DirectoryWriter().number(own.number));
    if (!question) return false;
    TreeLogin login{.password = netware_ciphers->hash(DirectoryServer::objectOf(own.number), password),
                    .own_key = own_key,
                    .question = *question};
    randomBytes(login.secret.data(), login.secret.size());
    const std::string for_server = encryptWith(server_key, netware_ciphers->login_for_server(login));
    const auto answer = own.server->askDirectory(
        finish_login, DirectoryWriter()
                          .bytes(inEnvelope(for_server))
                          .bytes(inEnvelope(netware_ciphers->login_under_secret(login))));
    const auto identity = answer ? netware_ciphers->identity(login, *answer) : std::nullopt;
    if (!identity) return false;
    identity_ = *identity;
    uint32_t random = 0;
    randomBytes(&random, sizeof random);
    credential_ =
        makeCredential({reinterpret_cast<const char*>(identity_.ticket.data()), identity_.ticket.size()},
                       random, bytesOf(name_));
    return true;
}

// From none to the card's own
bool Tree::changePassword(const Place& own) {
    const std::string password = printServerPassword();
    const PasswordHash none = netware_ciphers->hash(DirectoryServer::objectOf(own.number), ""),
                       hash = netware_ciphers->hash(DirectoryServer::objectOf(own.number), password);
    return own.server
        ->askDirectory(vireo::change_password,
                       DirectoryWriter()
                           .number(own.number)
                           .bytes(netware_ciphers->change_in_tree(none, hash, password.size())))
        .has_value();
}

Tree::Server Tree::authenticate(const Place& own, std::string_view server_key) {
    DirectoryServer& server = *own.server;
    uint32_t random = 0;
    randomBytes(&random, sizeof random);
    const auto question =
        server.askDirectory(begin_authentication, DirectoryWriter().number(own.number).number(random));
    const auto proof =
        question ? netware_ciphers->proof(identity_, credential_, random, *question) : std::nullopt;
    if (!proof || !server.askDirectory(finish_authentication, DirectoryWriter().bytes(inEnvelope(
                                                                  encryptWith(server_key, proof->text)))))
        return fail(own.server, netware_not_authenticated);
    server.signPackets(proof->session, proof->question);
    server.setOwnEntry(own.number);
    servers_.push_back(own.server);
    status_ = netware_logged_in;
    return own.server;
}

} // namespace vireo
