#pragma once

// Between the IPv6 configuration, the DHCPv6 client and the stack: puts one leased address at a time on the interface, hands
// the one that nobody else has to the configuration, gives the others back, and stores what servers say of names and servers.
// Everything runs in the task of the IPv6 configuration.

#include "datastore/waiter.h"
#include "net/ipv6config/dhcpv6_client.h"

#include <optional>
#include <string>

namespace vireo {

class Dhcpv6Manager final : public Dhcpv6Host {
public:
    using AddressFunction = void (*)(const Ipv6Bytes& address);
    // `in_use`: nobody else has the address. `lost`: it left the interface.
    Dhcpv6Manager(AddressFunction in_use, AddressFunction lost) : in_use_(in_use), lost_(lost) {}

    enum State { stopped, running, informed, confirmed }; // as others know it
    State state() const { return state_; }
    bool informationOnly() const { return information_only_; }

    int start(bool information_only); // 0, or -1 when it runs already or there is no network port
    int stop();                       // 0, or -1 when it does not run
    void linkIsBack() { client_.confirm(); }

    bool tries(const Ipv6Bytes& address) const { return active_ == address; }
    void onUnique();    // the address that it tries is free
    void onDuplicate(); // somebody else has it

    void addTo(Waiter& waiter);
    void serve(const Waiter& waiter);
    void show() const; // for the console

private:
    int64_t now() override;
    uint32_t random() override;
    Duid duid() override;
    void send(const std::vector<uint8_t>& message) override;
    void addName(Dhcpv6Writer& message) override;
    void addressLeased(const Dhcpv6Address& address) override;
    void addressLost(const Ipv6Bytes& address) override;
    void onReply(const Dhcpv6Message& reply) override;

    void tryNext();
    void takeOff();
    void store() const;

    AddressFunction in_use_, lost_;
    Dhcpv6Client client_{*this};
    State state_ = stopped;
    bool information_only_ = false;
    std::string interface_;
    int socket_ = -1;
    uint32_t run_ = 0;
    struct Cached {
        Dhcpv6Address address;
        uint32_t since;
    };
    std::vector<Cached> cached_;
    std::optional<Ipv6Bytes> active_; // on the interface
};

} // namespace vireo
