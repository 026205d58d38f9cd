#pragma once

// DHCPv6 messages (RFC 8415). What comes from the network is read with every length checked.

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vireo {

using Ipv6Bytes = std::array<uint8_t, 16>; // in network order
using Duid = std::vector<uint8_t>;         // by which servers and clients know each other

enum class Dhcpv6Type : uint8_t {
    solicit = 1,
    advertise,
    request,
    confirm,
    renew,
    rebind,
    reply,
    release,
    decline,
    information_request = 11
};

enum class Dhcpv6Status : uint16_t {
    success,
    unspecified,
    no_addresses,
    no_binding,
    not_on_link,
    use_multicast
};

namespace dhcpv6_option {
inline constexpr uint16_t client_id = 1, server_id = 2, addresses = 3, address = 5, wanted = 6, preference = 7,
                          elapsed_time = 8, status = 13, dns_servers = 23, search_list = 24, refresh_time = 32,
                          fqdn = 39, longest_solicit_pause = 82, longest_information_pause = 83;
}

struct Dhcpv6Address {
    static constexpr uint32_t endless = 0xFFFFFFFF;
    Ipv6Bytes address{};
    uint32_t preferred = 0, valid = 0; // seconds
};

// An Advertise or a Reply.
struct Dhcpv6Message {
    Dhcpv6Type type{};
    uint32_t transaction = 0;
    Duid client, server;
    uint8_t preference = 0;
    Dhcpv6Status status = Dhcpv6Status::success;
    std::optional<uint32_t> refresh_time, longest_solicit_pause, longest_information_pause; // seconds

    // Of the one association that this client has
    bool has_association = false;
    Dhcpv6Status association_status = Dhcpv6Status::success;
    uint32_t t1 = 0, t2 = 0;
    std::vector<Dhcpv6Address> addresses; // those that make sense

    std::vector<Ipv6Bytes> dns_servers;
    std::vector<std::string> search_list;
    std::string full_name; // what the server calls this device

    // Null for what is malformed or for somebody else.
    static std::optional<Dhcpv6Message> parse(std::span<const uint8_t> bytes, uint32_t association);
};

class Dhcpv6Writer {
public:
    Dhcpv6Writer(Dhcpv6Type type, uint32_t transaction);
    void add(uint16_t option, std::span<const uint8_t> value);
    void addNumber(uint16_t option, uint32_t value, int width);
    void addAssociation(uint32_t association, std::span<const Dhcpv6Address> addresses);
    const std::vector<uint8_t>& bytes() const { return bytes_; }

private:
    std::vector<uint8_t> bytes_;
};

} // namespace vireo
