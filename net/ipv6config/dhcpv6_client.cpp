#include "net/ipv6config/dhcpv6_client.h"

#include <algorithm>
#include <utility>

namespace vireo {

namespace {

constexpr int64_t second = 1000, hour = 3600 * second, day = 24 * hour;
constexpr uint32_t association = 2; // there is only one
constexpr uint8_t best_preference = 255;
constexpr int64_t least_renewal_pause = 5 * second, pause_after_refusal = 10 * second;
constexpr int64_t least_refresh = 600 * second;

int64_t later(int64_t now, uint32_t seconds) {
    return seconds == Dhcpv6Address::endless ? Dhcpv6Client::never : now + seconds * second;
}

// Servers may say how often they want to be asked at most.
void follow(const std::optional<uint32_t>& seconds, int64_t& longest_pause) {
    if (seconds && *seconds >= 60 && *seconds <= 86400) longest_pause = *seconds * second;
}

bool asksForParameters(Dhcpv6Type type) {
    return type != Dhcpv6Type::confirm && type != Dhcpv6Type::release && type != Dhcpv6Type::decline;
}

} // namespace

// ----------------------------------------------------------------------------------------------------- sending

void Dhcpv6Client::transmit(Exchange& exchange) {
    const int64_t now = host_.now();
    const auto spread = [this](int64_t pause) { return pause * (int64_t(host_.random() % 201) - 100) / 1000; };
    if (exchange.sent++ == 0) {
        exchange.pause = exchange.pace.first_pause + std::abs(spread(exchange.pace.first_pause));
    } else {
        exchange.pause += exchange.pause + spread(exchange.pause);
        const int64_t longest = exchange.pace.longest_pause;
        if (longest != 0 && exchange.pause > longest) exchange.pause = longest + spread(longest);
    }
    exchange.next = now + exchange.pause;
    if (exchange.pace.lasts != INT64_MAX)
        exchange.next = std::min(exchange.next, exchange.begun + exchange.pace.lasts);

    const bool informs = exchange.type == Dhcpv6Type::information_request;
    Dhcpv6Writer message(exchange.type, exchange.transaction);
    message.add(dhcpv6_option::client_id, host_.duid());
    if (!exchange.server.empty()) message.add(dhcpv6_option::server_id, exchange.server);
    message.addNumber(dhcpv6_option::elapsed_time,
                      uint32_t(std::min<int64_t>((now - exchange.begun) / 10, 0xFFFF)), 2);
    if (!informs) message.addAssociation(association, exchange.addresses);
    if (asksForParameters(exchange.type)) {
        using namespace dhcpv6_option;
        constexpr uint8_t of_lease[] = {0, dns_servers, 0, search_list, 0, fqdn, 0, longest_solicit_pause};
        constexpr uint8_t alone[] = {0, dns_servers,  0, search_list,
                                     0, refresh_time, 0, longest_information_pause};
        message.add(wanted, informs ? alone : of_lease);
        if (!informs) host_.addName(message);
    }
    host_.send(message.bytes());
}

bool Dhcpv6Client::isOver(const Exchange& exchange) const {
    const Pace& pace = exchange.pace;
    return (pace.most != 0 && exchange.sent >= pace.most) ||
           (pace.lasts != INT64_MAX && host_.now() >= exchange.begun + pace.lasts);
}

void Dhcpv6Client::enter(State state, Dhcpv6Type type, const Pace& pace, const Duid& server) {
    state_ = state;
    exchange_ = {.type = type,
                 .server = server,
                 .addresses = leased(),
                 .pace = pace,
                 .transaction = host_.random() & 0xFFFFFF,
                 .begun = host_.now()};
    transmit(exchange_);
}

void Dhcpv6Client::sayGoodbye(Dhcpv6Type type, const Ipv6Bytes& address) {
    if (goodbye_.next == never || goodbye_.type != type) goodbye_ = {.type = type};
    goodbye_.server = server_;
    goodbye_.addresses.push_back({address});
    goodbye_.pace = {.first_pause = second, .longest_pause = 0, .most = 4};
    goodbye_.transaction = host_.random() & 0xFFFFFF;
    goodbye_.begun = host_.now();
    goodbye_.sent = 0;
    transmit(goodbye_);
}

// -------------------------------------------------------------------------------------------- from start to end

void Dhcpv6Client::start(bool information_only) {
    information_only_ = information_only;
    begin(host_.random() % second);
}

void Dhcpv6Client::begin(int64_t pause) {
    offer_.reset();
    state_ = State::waiting;
    wake_at_ = host_.now() + pause;
}

void Dhcpv6Client::stop() {
    if (!leases_.empty()) {
        enter(State::stopped, Dhcpv6Type::release, {.first_pause = second, .longest_pause = 0}, server_);
        leases_.clear();
    }
    state_ = State::stopped;
    goodbye_.next = never;
}

void Dhcpv6Client::confirm() {
    if (state_ == State::stopped) return;
    if (leases_.empty()) return begin(host_.random() % second);
    enter(State::confirming, Dhcpv6Type::confirm,
          {.first_pause = second, .longest_pause = 4 * second, .lasts = 10 * second});
}

void Dhcpv6Client::request(const Dhcpv6Message& offer) {
    state_ = State::requesting;
    exchange_ = {.type = Dhcpv6Type::request,
                 .server = offer.server,
                 .addresses = offer.addresses,
                 .pace = {.first_pause = second, .longest_pause = 30 * second, .most = 10},
                 .transaction = host_.random() & 0xFFFFFF,
                 .begun = host_.now()};
    transmit(exchange_);
}

// -------------------------------------------------------------------------------------------------- the leases

std::vector<Dhcpv6Address> Dhcpv6Client::leased() const {
    std::vector<Dhcpv6Address> addresses;
    for (const Lease& lease : leases_)
        addresses.push_back(lease.address);
    return addresses;
}

bool Dhcpv6Client::forget(const Ipv6Bytes& address) {
    return std::erase_if(leases_, [&](const Lease& lease) { return lease.address.address == address; }) > 0;
}

void Dhcpv6Client::release(const Ipv6Bytes& address) {
    if (!forget(address)) return;
    sayGoodbye(Dhcpv6Type::release, address);
    if (leases_.empty()) begin(hour); // the server would only give the same again
}

// On a network where every address is taken, the client asks less and less often.
void Dhcpv6Client::decline(const Ipv6Bytes& address) {
    if (!forget(address)) return;
    sayGoodbye(Dhcpv6Type::decline, address);
    const int64_t now = host_.now();
    declines_ = now - last_decline_ > hour ? 0 : std::min(declines_ + 1, 8);
    last_decline_ = now;
    if (leases_.empty()) begin(pause_after_refusal << declines_);
}

void Dhcpv6Client::dropEndedLeases() {
    const int64_t now = host_.now();
    std::vector<Ipv6Bytes> ended;
    for (const Lease& lease : leases_)
        if (lease.end <= now) ended.push_back(lease.address.address);
    if (ended.empty()) return;
    for (const Ipv6Bytes& address : ended) {
        forget(address);
        host_.addressLost(address);
    }
    if (leases_.empty()) begin(host_.random() % second);
}

// Where the server leaves the times open, they follow from the address that is deprecated first.
void Dhcpv6Client::setTimes(uint32_t t1, uint32_t t2) {
    uint32_t shortest = Dhcpv6Address::endless;
    for (const Lease& lease : leases_)
        shortest = std::min(shortest, lease.address.preferred);
    const bool endless = shortest == Dhcpv6Address::endless;
    if (t1 == 0) t1 = endless ? shortest : shortest / 2;
    if (t2 == 0) t2 = endless ? shortest : uint32_t(uint64_t{shortest} * 4 / 5);
    const int64_t now = host_.now();
    renew_at_ = std::max(later(now, t1), now + least_renewal_pause);
    rebind_at_ = std::max(later(now, t2), renew_at_);
}

void Dhcpv6Client::takeLease(const Dhcpv6Message& message) {
    const int64_t now = host_.now();
    server_ = message.server;
    for (const Dhcpv6Address& address : message.addresses) {
        const bool known = forget(address.address);
        if (address.valid > 0) {
            leases_.push_back({address, later(now, address.valid)});
        } else if (known) {
            host_.addressLost(address.address);
        }
    }
    if (leases_.empty()) return begin(pause_after_refusal);
    setTimes(message.t1, message.t2);
    state_ = State::bound;
    for (const Dhcpv6Address& address : message.addresses)
        if (address.valid > 0) host_.addressLeased(address);
    host_.onReply(message);
}

// ---------------------------------------------------------------------------------------------------- messages

bool Dhcpv6Client::answers(const Exchange& exchange, const Dhcpv6Message& message) {
    return exchange.next != never && message.transaction == exchange.transaction &&
           message.client == host_.duid() && (exchange.server.empty() || message.server == exchange.server);
}

void Dhcpv6Client::onMessage(std::span<const uint8_t> bytes) {
    if (state_ == State::stopped) return;
    const auto message = Dhcpv6Message::parse(bytes, association);
    const bool is_reply = message && message->type == Dhcpv6Type::reply;
    if (is_reply && answers(goodbye_, *message)) {
        goodbye_.next = never;
        return;
    }
    if (!message || !answers(exchange_, *message)) {
        ++dropped_;
        return;
    }
    follow(message->longest_solicit_pause, longest_solicit_pause_);
    follow(message->longest_information_pause, longest_information_pause_);
    if (!is_reply) {
        if (state_ == State::soliciting) onAdvertise(*message);
        return;
    }
    switch (state_) {
    case State::requesting:
    case State::renewing:
    case State::rebinding:
        return onLeaseReply(*message);
    case State::confirming:
        return onConfirmReply(*message);
    case State::informing:
        return onInformation(*message);
    default:
        return;
    }
}

// For a second all servers may make their offers; after that the first one will do.
void Dhcpv6Client::onAdvertise(const Dhcpv6Message& message) {
    const bool useful = message.status == Dhcpv6Status::success &&
                        message.association_status == Dhcpv6Status::success && !message.addresses.empty();
    if (!useful) return;
    if (!offer_ || message.preference > offer_->preference) offer_ = message;
    if (message.preference == best_preference || exchange_.sent > 1) request(*offer_);
}

void Dhcpv6Client::onLeaseReply(const Dhcpv6Message& message) {
    const bool first = state_ == State::requesting;
    if (message.status == Dhcpv6Status::not_on_link) return begin(pause_after_refusal);
    if (message.status != Dhcpv6Status::success) return; // it is asked again in time
    if (message.association_status == Dhcpv6Status::no_binding && !first) {
        Dhcpv6Message again = message; // the server has lost its memory
        again.addresses = leased();
        return request(again);
    }
    if (!message.has_association || message.association_status != Dhcpv6Status::success) {
        if (first) begin(pause_after_refusal);
        return;
    }
    takeLease(message);
}

void Dhcpv6Client::onConfirmReply(const Dhcpv6Message& message) {
    if (message.status != Dhcpv6Status::not_on_link) {
        state_ = State::bound;
        return;
    }
    for (const Lease& lease : std::exchange(leases_, {}))
        host_.addressLost(lease.address.address);
    begin(host_.random() % second);
}

void Dhcpv6Client::onInformation(const Dhcpv6Message& message) {
    if (message.status != Dhcpv6Status::success) return;
    state_ = State::informed;
    wake_at_ = message.refresh_time
                   ? std::max(later(host_.now(), *message.refresh_time), host_.now() + least_refresh)
                   : host_.now() + day;
    host_.onReply(message);
}

// -------------------------------------------------------------------------------------------------------- time

int64_t Dhcpv6Client::wakeAt() const {
    if (state_ == State::stopped) return never;
    int64_t at = goodbye_.next;
    for (const Lease& lease : leases_)
        at = std::min(at, lease.end);
    switch (state_) {
    case State::waiting:
    case State::informed:
        return std::min(at, wake_at_);
    case State::bound:
        return std::min(at, renew_at_);
    case State::renewing:
        return std::min({at, exchange_.next, rebind_at_});
    default:
        return std::min(at, exchange_.next);
    }
}

void Dhcpv6Client::onTime() {
    if (state_ == State::stopped) return;
    const int64_t now = host_.now();
    if (goodbye_.next <= now) {
        if (isOver(goodbye_)) {
            goodbye_.next = never;
        } else {
            transmit(goodbye_);
        }
    }
    dropEndedLeases();
    if (wakeAt() <= now) onStateTime();
}

void Dhcpv6Client::onStateTime() {
    const int64_t now = host_.now();
    switch (state_) {
    case State::waiting:
    case State::informed:
        if (information_only_)
            return enter(State::informing, Dhcpv6Type::information_request,
                         {second, longest_information_pause_});
        return enter(State::soliciting, Dhcpv6Type::solicit, {second, longest_solicit_pause_});
    case State::soliciting:
        return offer_ ? request(*offer_) : transmit(exchange_);
    case State::requesting:
        return isOver(exchange_) ? begin(pause_after_refusal) : transmit(exchange_);
    case State::bound:
    case State::renewing:
        if (now >= rebind_at_) return enter(State::rebinding, Dhcpv6Type::rebind, {10 * second, 600 * second});
        if (state_ == State::renewing) return transmit(exchange_);
        return enter(State::renewing, Dhcpv6Type::renew, {10 * second, 600 * second}, server_);
    case State::confirming: // nobody objects: the lease stands
        if (!isOver(exchange_)) return transmit(exchange_);
        state_ = State::bound;
        return;
    default:
        return transmit(exchange_);
    }
}

} // namespace vireo
