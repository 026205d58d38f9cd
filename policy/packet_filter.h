#pragma once

// The rules that decide which packets pass: made from a policy once, then only asked. A packet is judged by the first rule
// that fits it. Nothing here waits or needs memory while it judges.

#include <array>
#include <bitset>
#include <cstdint>
#include <optional>
#include <vector>

namespace vireo {

using IpNumber = unsigned __int128; // an address of either family

// What rules look at. "Local" is this device, whichever way the packet goes, so one rule covers requests and answers. ICMP
// messages have their type as both ports.
struct PacketFacts {
    bool is_ipv6;
    uint8_t protocol;
    uint16_t local_port, remote_port;
    IpNumber local, remote;
};

struct AddressSpan {
    IpNumber first = 0, last = 0;
    bool has(IpNumber address) const { return first <= address && address <= last; }
};
struct AddressPair {
    bool is_ipv6 = false;
    AddressSpan local, remote;
};

struct PortSpan {
    uint16_t first = 0, last = 0xFFFF;
    bool has(uint16_t port) const { return first <= port && port <= last; }
    bool operator==(const PortSpan&) const = default;
};
struct ServicePorts {
    uint8_t protocol; // 0: any
    PortSpan local, remote;
    bool operator==(const ServicePorts&) const = default;
};

struct FilterRule {
    bool allows;
    std::optional<AddressPair> addresses; // none: all
    std::vector<ServicePorts> services;   // none: all
};

class PacketFilter {
public:
    static constexpr int slots = 25;

    static constexpr int most_services = 256; // different ones, of all rules together

    void setRule(int slot, const FilterRule& rule); // the lowest slot is tried first

    // What fits no rule is dropped when it is IPv4, and passes when it is IPv6.
    bool passes(const PacketFacts& packet);

    struct Counts {
        uint32_t drops = 0, passes = 0;
    };
    const Counts& counts(int slot) const { return counts_[size_t(slot)]; }

private:
    // Rules share services, so each is compared once, and rules only look up the outcome.
    using Services = std::bitset<most_services>;
    struct Rule {
        bool allows, has_any_address, has_any_service;
        AddressPair addresses;
        Services services;
    };
    size_t numberOf(const ServicePorts& service);
    Services servicesOf(const PacketFacts& packet) const;

    std::vector<ServicePorts> services_;
    std::array<std::optional<Rule>, slots> rules_;
    std::array<Counts, slots> counts_;
};

} // namespace vireo
