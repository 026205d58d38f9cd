#include "net/appletalk/zones.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr uint8_t zones_socket = 6;
constexpr int tries = 3, retry_time = 2500, long_retry_time = 120000;
enum : uint8_t { get_net_info = 5, net_info = 6, notify = 7, get_local_zones = 9 };
constexpr uint8_t zone_is_invalid = 0x80;

} // namespace

AtalkZones::AtalkZones(Timers& timers, AtalkLink& link, AtalkNode& node)
    : link_(link), node_(node), retry_(timers, [this] { askRouter(); }), questions_(timers, node) {
    node.open([this](const AtalkDatagram& packet) { onPacket(packet); }, zones_socket);
    node.open([this](const AtalkDatagram& packet) { onChange(packet); }, changes_socket);
}

void AtalkZones::choose(const std::string& zone) {
    wanted_ = zone;
    if (!node_.router()) return;
    forget();
    askRouter();
}

void AtalkZones::forget() {
    zone_ = unknown_zone;
    hearGroup(every_atalk_station);
    retry_.stop();
    tries_left_ = tries;
    questions_.stopAsking();
    list_.clear();
}

void AtalkZones::hearGroup(const Station& group) {
    if (group == group_) return;
    if (group_ != every_atalk_station) link_.hear(group_, false);
    group_ = group;
    if (group_ != every_atalk_station) link_.hear(group_, true);
}

void AtalkZones::askRouter() {
    if (!node_.router()) return;
    const bool has_tries = tries_left_ > 0;
    if (has_tries && --tries_left_ == 0) onSettled(); // without a zone, if need be
    AtalkWriter packet;
    packet.byte(get_net_info).byte(0).word(0).word(0).text(wanted_ == unknown_zone ? std::string() : wanted_);
    node_.send(zones_socket, {node_.router()->network, node_.router()->node, zones_socket}, atalk_zones,
               packet);
    retry_.start(has_tries ? retry_time : long_retry_time);
}

void AtalkZones::onPacket(const AtalkDatagram& packet) {
    AtalkReader reader(packet.data);
    const uint8_t function = reader.byte(), flags = reader.byte();
    if (packet.type != atalk_zones || (function != net_info && function != notify)) return;
    if (!node_.router() || !packet.from.isSameNode(*node_.router())) return;
    const AtalkRange range{reader.word(), reader.word()};
    std::string zone = reader.name();
    Station group{};
    const auto address = reader.take(reader.byte());
    if (address.size() == group.size()) std::ranges::copy(address, group.begin());
    if (!reader.isWhole()) return;
    const bool is_known = zone_ != unknown_zone;
    if (flags & zone_is_invalid) {
        if (function == notify && !isSameAtalkName(zone, zone_)) return; // another zone has got a new name
        zone = reader.name();
        if (!reader.isWhole()) return;
    } else if (is_known && !isSameAtalkName(zone, zone_)) {
        return;
    }
    if (function == net_info) {
        if (range.first == 0 || range.first > range.last || range.last >= 0xFF00) return;
        if (!node_.adoptRange(range)) return forget();
    }
    retry_.stop();
    const bool is_new = !is_known || zone != zone_;
    zone_ = zone.empty() ? unknown_zone : zone;
    if (group[0] & 1) hearGroup(group);
    onSettled();
    if (is_new || list_.empty()) askForList();
}

// ------------------------------------------------------------------------------------------------------------ the list

void AtalkZones::askForList() {
    questions_.stopAsking();
    list_.clear();
    if (!node_.router()) return onList({});
    askForMore();
}

void AtalkZones::askForMore() {
    const auto start = static_cast<uint16_t>(list_.size() + 1);
    const AtalkAddress& router = *node_.router();
    questions_.ask({.to = {router.network, router.node, zones_socket},
                    .user = {get_local_zones, 0, static_cast<uint8_t>(start >> 8), static_cast<uint8_t>(start)},
                    .tries = tries},
                   [this](std::span<const AtalkTransactions::Packet> answer) { readList(answer); });
}

void AtalkZones::readList(std::span<const AtalkTransactions::Packet> answer) {
    if (answer.empty()) {
        list_.clear();
        retry_.start(long_retry_time); // then the router tells all anew
        return onList({});
    }
    const AtalkTransactions::UserBytes& user = answer[0].user;
    const bool is_last = user[0] != 0;
    const int count = user[2] << 8 | user[3];
    AtalkReader reader(answer[0].data);
    for (int i = 0; i < count && list_.size() < most_zones; ++i) {
        const std::string zone = reader.name();
        if (!reader.isWhole()) break;
        list_.push_back(zone);
    }
    if (!is_last && count > 0 && reader.isWhole() && list_.size() < most_zones && node_.router())
        return askForMore();
    onList(list_);
}

// ------------------------------------------------------------------------------------------------------------ managers

void AtalkZones::onChange(const AtalkDatagram& packet) {
    constexpr uint8_t set_zone = 1, done = 2;
    AtalkReader reader(packet.data);
    if (packet.type != atalk_zone_changes || reader.byte() != set_zone) return;
    const auto bytes = reader.take(longest_atalk_name);
    const std::string zone(bytes.begin(), std::ranges::find(bytes, 0));
    if (zone.empty()) return;
    node_.send(changes_socket, packet.from, atalk_zone_changes, std::span(&done, 1));
    onChosen(zone);
}

} // namespace vireo
