#pragma once

// The DHCPv6 client of RFC 8415 as a state machine. It knows neither tasks nor devices: it is told of messages and of time,
// says when it wants to be woken, and asks its host for everything else.

#include "net/ipv6config/dhcpv6_message.h"

#include <cstdint>

namespace vireo {

class Dhcpv6Host {
public:
    virtual ~Dhcpv6Host() = default;
    virtual int64_t now() = 0; // milliseconds
    virtual uint32_t random() = 0;
    virtual Duid duid() = 0;
    virtual void send(const std::vector<uint8_t>& message) = 0; // to all servers on the link
    virtual void addName(Dhcpv6Writer& message) = 0;            // the name that servers shall register

    virtual void addressLeased(const Dhcpv6Address& address) = 0; // anew, or with other times
    virtual void addressLost(const Ipv6Bytes& address) = 0; // its time is over, or its server takes it back
    virtual void onReply(const Dhcpv6Message& reply) = 0;   // with names and servers to keep
};

class Dhcpv6Client {
public:
    explicit Dhcpv6Client(Dhcpv6Host& host) : host_(host) {}

    void start(bool information_only);
    void stop(); // gives all addresses back, which the host must have taken off
    void onMessage(std::span<const uint8_t> bytes);
    void onTime();          // call it when `wakeAt` has come
    int64_t wakeAt() const; // milliseconds; `never` without a wish

    void confirm();                         // the link is back, and may lead elsewhere
    void release(const Ipv6Bytes& address); // is not needed
    void decline(const Ipv6Bytes& address); // somebody else has it
    bool running() const { return state_ != State::stopped; }
    uint32_t dropped() const { return dropped_; } // messages that were malformed or for nobody here

    static constexpr int64_t never = INT64_MAX;

private:
    enum class State {
        stopped,
        waiting, // to begin: devices that were switched on together do not ask together
        soliciting,
        requesting,
        bound,
        renewing,
        rebinding,
        confirming,
        informing,
        informed
    };
    struct Pace { // times in milliseconds
        int64_t first_pause, longest_pause;
        int most = 0;              // messages; 0: no limit
        int64_t lasts = INT64_MAX; // all of it
    };
    struct Exchange { // a message that is sent until it is answered, less and less often
        Dhcpv6Type type{};
        Duid server; // for whom it is; empty: all
        std::vector<Dhcpv6Address> addresses;
        Pace pace{};
        uint32_t transaction = 0;
        int64_t begun = 0, pause = 0, next = never;
        int sent = 0;
    };
    struct Lease {
        Dhcpv6Address address;
        int64_t end;
    };

    void begin(int64_t pause);
    void enter(State state, Dhcpv6Type type, const Pace& pace, const Duid& server = {});
    void request(const Dhcpv6Message& offer);
    void transmit(Exchange& exchange);
    bool isOver(const Exchange& exchange) const;
    void sayGoodbye(Dhcpv6Type type, const Ipv6Bytes& address);

    bool answers(const Exchange& exchange, const Dhcpv6Message& message);
    void onAdvertise(const Dhcpv6Message& message);
    void onLeaseReply(const Dhcpv6Message& message);
    void onConfirmReply(const Dhcpv6Message& message);
    void onInformation(const Dhcpv6Message& message);
    void takeLease(const Dhcpv6Message& message);
    void setTimes(uint32_t t1, uint32_t t2);
    void onStateTime();
    void dropEndedLeases();
    bool forget(const Ipv6Bytes& address); // false when it is not ours
    std::vector<Dhcpv6Address> leased() const;

    Dhcpv6Host& host_;
    State state_ = State::stopped;
    bool information_only_ = false;
    Exchange exchange_, goodbye_;
    int64_t wake_at_ = never; // of the states without an exchange
    std::optional<Dhcpv6Message> offer_;
    Duid server_; // that gave the lease
    std::vector<Lease> leases_;
    int64_t renew_at_ = never, rebind_at_ = never;
    int64_t longest_solicit_pause_ = 3600'000, longest_information_pause_ = 3600'000;
    int64_t last_decline_ = 0;
    int declines_ = 0; // in a row
    uint32_t dropped_ = 0;
};

} // namespace vireo
