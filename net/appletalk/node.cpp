#include "net/appletalk/node.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr uint8_t routes_socket = 1, echo_socket = 4;
constexpr uint8_t first_free_socket = 0x80, last_free_socket = 0xFE;
constexpr size_t most_sockets = 32;
constexpr int age_time = 15000, oldest_age = 8;

bool isStartUp(uint16_t network) { // where nodes are that have not heard of any router
    return network >= 0xFF00 && network <= 0xFFFE;
}

} // namespace

AtalkNode::AtalkNode(Timers& timers, AtalkLink& link, int printer, int printers)
    : link_(link), finder_(timers, link, printer, printers), last_socket_(last_free_socket),
      age_timer_(timers, [this] { growOld(); }) {
    finder_.onFound = [this](uint16_t network, uint8_t node) { joined(network, node); };
    open([this](const AtalkDatagram& packet) { onRoutes(packet); }, routes_socket);
    open([this](const AtalkDatagram& packet) { onEcho(packet); }, echo_socket);
}

// ------------------------------------------------------------------------------------------------------ coming and going

void AtalkNode::start(uint16_t network, uint8_t node) {
    stop();
    waits_for_router_ = true;
    finder_.acquire(network, node, range_);
}

void AtalkNode::stop() {
    own_ = {};
    range_ = {};
    router_ = {};
    way_out_age_ = 0;
    finder_.stop();
    age_timer_.stop();
}

void AtalkNode::joined(uint16_t network, uint8_t node) {
    own_ = {network, node};
    constexpr uint8_t request = 1;
    sendToAll(routes_socket, routes_socket, atalk_route_requests, std::span(&request, 1));
    age_timer_.start(age_time);
}

// --------------------------------------------------------------------------------------------------------------- datagrams

uint8_t AtalkNode::open(Handler handler, uint8_t socket) {
    if (sockets_.size() >= most_sockets) return 0;
    if (socket == 0) { // one that was closed is not taken again at once
        do
            last_socket_ = last_socket_ >= last_free_socket ? first_free_socket : last_socket_ + 1;
        while (sockets_.contains(last_socket_));
        socket = last_socket_;
    }
    return sockets_.try_emplace(socket, std::move(handler)).second ? socket : 0;
}

void AtalkNode::close(uint8_t socket) {
    sockets_.erase(socket);
}

void AtalkNode::send(uint8_t from, const AtalkAddress& to, uint8_t type, std::span<const uint8_t> data) {
    if (!isUp()) return;
    AtalkBytes bytes = AtalkDatagram{.from = address(from), .to = to, .type = type, .data = data}.bytes();
    if (to.node == every_node) return link_.send(every_atalk_station, AtalkProtocol::datagrams, bytes);
    const bool is_here = to.network == 0 || range_.contains(to.network) || isStartUp(to.network);
    if (!is_here && way_out_age_) return link_.send(way_out_, AtalkProtocol::datagrams, bytes);
    const AtalkAddress& next = is_here || !router_ ? to : *router_;
    finder_.send(next.network, next.node, std::move(bytes));
}

void AtalkNode::sendToAll(uint8_t from, uint8_t socket, uint8_t type, std::span<const uint8_t> data) {
    send(from, {.node = every_node, .socket = socket}, type, data);
}

void AtalkNode::onFrame(AtalkProtocol protocol, std::span<const uint8_t> bytes, const Station& from) {
    if (protocol == AtalkProtocol::addresses) return finder_.onPacket(bytes);
    const auto packet = AtalkDatagram::parse(bytes);
    if (!packet || !isUp()) return;
    if (packet->to.node != own_.node && packet->to.node != every_node) return;
    if (packet->to.network && packet->to.network != own_.network) return;
    const uint16_t network = packet->from.network;
    if (network == 0 || range_.contains(network) || isStartUp(network)) {
        finder_.confirm(network, packet->from.node, from);
    } else if (router_) {
        way_out_ = from;
        way_out_age_ = oldest_age;
    }
    const auto socket = sockets_.find(packet->to.socket);
    if (socket == sockets_.end()) return;
    const Handler handler = socket->second; // which may close its socket
    handler(*packet);
}

void AtalkNode::onEcho(const AtalkDatagram& packet) {
    constexpr uint8_t request = 1, reply = 2;
    if (packet.type != atalk_echo || packet.data.empty() || packet.data[0] != request) return;
    AtalkBytes answer(packet.data.begin(), packet.data.end());
    answer[0] = reply;
    send(echo_socket, packet.from, atalk_echo, answer);
}

// ----------------------------------------------------------------------------------------------------------------- routers

void AtalkNode::onRoutes(const AtalkDatagram& packet) {
    constexpr uint8_t node_bits = 8, is_range = 0x80, version = 0x82;
    constexpr uint16_t last_network = 0xFEFF;
    if (packet.type != atalk_routes) return;
    AtalkReader reader(packet.data);
    AtalkAddress router{.network = reader.word()};
    if (reader.byte() != node_bits) return;
    router.node = reader.byte();
    AtalkRange range{.first = reader.word()};
    if (reader.byte() != is_range) return;
    range.last = reader.word();
    if (reader.byte() != version || router.network == 0 || router.network == 0xFFFF || router.node == 0) return;
    if (range.first == 0 || range.first > range.last || range.last > last_network) return;

    if (router_) {
        if (router_->isSameNode(router) && range == range_) router_age_ = oldest_age;
        return;
    }
    if (!adoptRange(range)) return;
    router_ = router;
    router_age_ = oldest_age;
    waits_for_router_ = false;
    onRouter();
}

bool AtalkNode::adoptRange(AtalkRange range) {
    range_ = range;
    if (range.contains(own_.network)) return true;
    router_ = {};
    waits_for_router_ = true;
    age_timer_.stop();
    finder_.acquire(own_.network, std::exchange(own_, {}).node, range); // the router is asked again then
    return false;
}

void AtalkNode::growOld() {
    age_timer_.start(age_time);
    if (way_out_age_) --way_out_age_;
    const bool is_lost = router_ && --router_age_ == 0;
    if (!is_lost && !std::exchange(waits_for_router_, false)) return;
    router_ = {};
    range_ = {};
    onNoRouter();
}

} // namespace vireo
