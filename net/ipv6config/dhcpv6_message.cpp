#include "net/ipv6config/dhcpv6_message.h"

#include "net/resolver/dns_message.h"
#include "platform/bytes.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr size_t header_length = 4, option_header = 4, association_header = 12, address_header = 24;
constexpr size_t most_addresses = 16, most_servers = 16, most_names = 32; // no server means more

struct Option {
    uint16_t code;
    std::span<const uint8_t> value;
};

// Takes the first option off. False at the end, and with `sound` false where one runs past it.
bool takeOption(std::span<const uint8_t>& bytes, Option& option, bool& sound) {
    if (bytes.empty()) return false;
    sound = bytes.size() >= option_header && bytes.size() - option_header >= loadBig16(&bytes[2]);
    if (!sound) return false;
    const size_t length = loadBig16(&bytes[2]);
    option = {loadBig16(&bytes[0]), bytes.subspan(option_header, length)};
    bytes = bytes.subspan(option_header + length);
    return true;
}

bool readNumber(const Option& option, std::optional<uint32_t>& number) {
    if (option.value.size() != 4) return false;
    number = loadBig32(option.value.data());
    return true;
}

bool readStatus(const Option& option, Dhcpv6Status& status) {
    if (option.value.size() < 2) return false;
    status = Dhcpv6Status{loadBig16(option.value.data())};
    return true;
}

bool readNames(std::span<const uint8_t> bytes, std::vector<std::string>& names) {
    for (size_t at = 0; at < bytes.size();) {
        const auto name = readDnsName(bytes, at);
        if (!name) return false;
        if (!name->empty() && names.size() < most_names) names.push_back(*name);
    }
    return true;
}

// The name may lack its end: then it is a part of one.
bool readFullName(std::span<const uint8_t> bytes, std::string& name) {
    if (bytes.empty()) return false;
    std::vector<uint8_t> labels(bytes.begin() + 1, bytes.end()); // behind the flags
    labels.push_back(0);
    size_t at = 0;
    const auto found = readDnsName(labels, at);
    if (found) name = *found;
    return found.has_value();
}

bool readAddress(const Option& option, std::vector<Dhcpv6Address>& addresses) {
    if (option.value.size() < address_header) return false;
    Dhcpv6Address address;
    std::copy_n(option.value.begin(), address.address.size(), address.address.begin());
    address.preferred = loadBig32(&option.value[16]);
    address.valid = loadBig32(&option.value[20]);
    auto rest = option.value.subspan(address_header);
    Option inner;
    bool sound = true;
    Dhcpv6Status status = Dhcpv6Status::success;
    while (takeOption(rest, inner, sound))
        if (inner.code == dhcpv6_option::status && !readStatus(inner, status)) return false;
    const bool known = std::any_of(addresses.begin(), addresses.end(), [&](const Dhcpv6Address& other) {
        return other.address == address.address;
    });
    const bool makes_sense = address.preferred <= address.valid && status == Dhcpv6Status::success && !known;
    if (sound && makes_sense && addresses.size() < most_addresses) addresses.push_back(address);
    return sound;
}

// True also for an association of somebody else, which is passed over.
bool readAssociation(const Option& option, uint32_t association, Dhcpv6Message& message) {
    if (option.value.size() < association_header) return false;
    if (loadBig32(&option.value[0]) != association || message.has_association) return true;
    const uint32_t t1 = loadBig32(&option.value[4]), t2 = loadBig32(&option.value[8]);
    if (t1 > t2 && t2 != 0) return true; // to be ignored as a whole
    message.has_association = true;
    message.t1 = t1;
    message.t2 = t2;
    auto rest = option.value.subspan(association_header);
    Option inner;
    bool sound = true;
    while (takeOption(rest, inner, sound)) {
        if (inner.code == dhcpv6_option::address && !readAddress(inner, message.addresses)) return false;
        if (inner.code == dhcpv6_option::status && !readStatus(inner, message.association_status)) return false;
    }
    return sound;
}

bool readServers(const Option& option, std::vector<Ipv6Bytes>& servers) {
    if (option.value.size() % sizeof(Ipv6Bytes) != 0) return false;
    for (size_t at = 0; at < option.value.size() && servers.size() < most_servers; at += sizeof(Ipv6Bytes))
        std::copy_n(&option.value[at], sizeof(Ipv6Bytes), servers.emplace_back().begin());
    return true;
}

bool readOption(const Option& option, uint32_t association, Dhcpv6Message& message) {
    switch (option.code) {
    case dhcpv6_option::client_id:
        message.client.assign(option.value.begin(), option.value.end());
        return true;
    case dhcpv6_option::server_id:
        message.server.assign(option.value.begin(), option.value.end());
        return true;
    case dhcpv6_option::addresses:
        return readAssociation(option, association, message);
    case dhcpv6_option::preference:
        if (option.value.size() == 1) message.preference = option.value[0];
        return option.value.size() == 1;
    case dhcpv6_option::status:
        return readStatus(option, message.status);
    case dhcpv6_option::dns_servers:
        return readServers(option, message.dns_servers);
    case dhcpv6_option::search_list:
        return readNames(option.value, message.search_list);
    case dhcpv6_option::refresh_time:
        return readNumber(option, message.refresh_time);
    case dhcpv6_option::longest_solicit_pause:
        return readNumber(option, message.longest_solicit_pause);
    case dhcpv6_option::longest_information_pause:
        return readNumber(option, message.longest_information_pause);
    case dhcpv6_option::fqdn:
        return readFullName(option.value, message.full_name);
    default:
        return true;
    }
}

} // namespace

std::optional<Dhcpv6Message> Dhcpv6Message::parse(std::span<const uint8_t> bytes, uint32_t association) {
    if (bytes.size() < header_length) return std::nullopt;
    Dhcpv6Message message;
    message.type = Dhcpv6Type{bytes[0]};
    if (message.type != Dhcpv6Type::advertise && message.type != Dhcpv6Type::reply) return std::nullopt;
    message.transaction = loadBig32(bytes.data()) & 0xFFFFFF;
    auto rest = bytes.subspan(header_length);
    Option option;
    bool sound = true;
    while (takeOption(rest, option, sound))
        if (!readOption(option, association, message)) return std::nullopt;
    if (!sound || message.server.empty()) return std::nullopt;
    return message;
}

Dhcpv6Writer::Dhcpv6Writer(Dhcpv6Type type, uint32_t transaction) : bytes_(header_length) {
    storeBig32(bytes_.data(), (transaction & 0xFFFFFF) | uint32_t(type) << 24);
}

void Dhcpv6Writer::add(uint16_t option, std::span<const uint8_t> value) {
    uint8_t header[option_header];
    storeBig16(header, option);
    storeBig16(header + 2, static_cast<uint32_t>(value.size()));
    bytes_.insert(bytes_.end(), header, header + option_header);
    bytes_.insert(bytes_.end(), value.begin(), value.end());
}

void Dhcpv6Writer::addNumber(uint16_t option, uint32_t value, int width) {
    uint8_t bytes[4];
    storeBig32(bytes, value);
    add(option, std::span(bytes).last(static_cast<size_t>(width)));
}

// Times are the server's to choose: they stay 0.
void Dhcpv6Writer::addAssociation(uint32_t association, std::span<const Dhcpv6Address> addresses) {
    std::vector<uint8_t> value(association_header);
    storeBig32(value.data(), association);
    for (const Dhcpv6Address& address : addresses) {
        uint8_t option[option_header + address_header] = {};
        storeBig16(option, dhcpv6_option::address);
        storeBig16(option + 2, address_header);
        std::copy(address.address.begin(), address.address.end(), option + option_header);
        value.insert(value.end(), option, option + sizeof option);
    }
    add(dhcpv6_option::addresses, value);
}

} // namespace vireo
