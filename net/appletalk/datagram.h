#pragma once

// Datagrams of AppleTalk (DDP) as they stand behind the link's header, and how packets in them are read and written. All numbers
// are in network order; a text has its length in front.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace vireo {

using AtalkBytes = std::vector<uint8_t>;

inline constexpr int longest_atalk_data = 586;
inline constexpr size_t longest_atalk_name = 32;
inline constexpr uint8_t every_node = 0xFF;

struct AtalkAddress {
    uint16_t network = 0; // 0: this one
    uint8_t node = 0, socket = 0;
    bool operator==(const AtalkAddress&) const = default;
    bool isSameNode(const AtalkAddress& other) const { return network == other.network && node == other.node; }
};

// A cable has a range of network numbers.
struct AtalkRange {
    uint16_t first = 1, last = 0xFFFE;
    bool operator==(const AtalkRange&) const = default;
    bool contains(uint16_t network) const { return first <= network && network <= last; }
};

struct AtalkDatagram {
    AtalkAddress from, to;
    uint8_t type = 0;
    std::span<const uint8_t> data;

    // Null for one that is malformed or damaged. `bytes` must live as long as the datagram.
    static std::optional<AtalkDatagram> parse(std::span<const uint8_t> bytes);
    AtalkBytes bytes() const;
};
enum AtalkType : uint8_t {
    atalk_routes = 1,
    atalk_names = 2,
    atalk_transactions = 3,
    atalk_echo = 4,
    atalk_route_requests = 5,
    atalk_zones = 6,
    atalk_snmp = 8,
    atalk_zone_changes = 0xEF
};

// Behind the end of the packet everything is 0 or empty, and `isWhole` says so.
class AtalkReader {
public:
    explicit AtalkReader(std::span<const uint8_t> bytes) : left_(bytes) {}
    uint8_t byte();
    uint16_t word();
    std::span<const uint8_t> take(size_t length);
    std::string text();
    std::string name(); // a text that is a name: a longer one makes the packet no good
    std::span<const uint8_t> rest() const { return left_; }
    bool isWhole() const { return whole_; }

private:
    std::span<const uint8_t> left_;
    bool whole_ = true;
};

class AtalkWriter {
public:
    AtalkWriter& byte(unsigned value);
    AtalkWriter& word(unsigned value);
    AtalkWriter& add(std::span<const uint8_t> bytes);
    AtalkWriter& text(const std::string& text); // its first 255 characters
    operator std::span<const uint8_t>() const { return bytes_; }
    AtalkBytes take() { return std::move(bytes_); }
    size_t size() const { return bytes_.size(); }

private:
    AtalkBytes bytes_;
};

} // namespace vireo
