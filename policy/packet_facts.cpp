#include "policy/packet_facts.h"

#include "platform/bytes.h"

namespace vireo {

namespace {

enum IpProtocol : uint8_t {
    hop_by_hop_options = 0,
    icmp = 1,
    tcp = 6,
    udp = 17,
    routing_header = 43,
    fragment_header = 44,
    icmpv6 = 58,
    destination_options = 60
};

constexpr int ipv4_header = 20, ipv6_header = 40;

PacketKind readPorts(const uint8_t* segment, int length, Passage passage, PacketFacts* facts) {
    const bool leaves = passage == Passage::leaves;
    switch (facts->protocol) {
    case tcp:
    case udp:
        if (length < 4) return PacketKind::damaged;
        facts->local_port = loadBig16(segment + (leaves ? 0 : 2));
        facts->remote_port = loadBig16(segment + (leaves ? 2 : 0));
        return PacketKind::complete;
    case icmp:
    case icmpv6:
        if (length < 1) return PacketKind::damaged;
        facts->local_port = facts->remote_port = segment[0];
        return PacketKind::complete;
    default:
        facts->local_port = facts->remote_port = 0;
        return PacketKind::complete;
    }
}

bool hasPorts(uint8_t protocol) {
    return protocol == tcp || protocol == udp || protocol == icmp || protocol == icmpv6;
}

bool isExtensionHeader(uint8_t protocol) {
    return protocol == hop_by_hop_options || protocol == routing_header || protocol == fragment_header ||
           protocol == destination_options;
}

// Without the interface's number that a stack may keep in addresses that hold on one link only.
IpNumber ipv6Address(const uint8_t* bytes) {
    const uint64_t high = uint64_t{loadBig32(bytes)} << 32 | loadBig32(bytes + 4);
    const uint64_t low = uint64_t{loadBig32(bytes + 8)} << 32 | loadBig32(bytes + 12);
    const bool link_local =
        (bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80) || (bytes[0] == 0xFF && (bytes[1] & 0x0F) == 2);
    constexpr uint64_t interface_number = 0x0000'FFFF'0000'0000;
    return IpNumber{link_local ? high & ~interface_number : high} << 64 | low;
}

} // namespace

PacketKind readIpv4Packet(const uint8_t* packet, int length, Passage passage, PacketFacts* facts) {
    if (length < ipv4_header) return PacketKind::damaged;
    const IpNumber source = loadBig32(packet + 12), destination = loadBig32(packet + 16);
    facts->is_ipv6 = false;
    facts->protocol = packet[9];
    facts->local = passage == Passage::leaves ? source : destination;
    facts->remote = passage == Passage::leaves ? destination : source;

    const int header = (packet[0] & 0x0F) * 4;
    if (header < ipv4_header || header > length) return PacketKind::damaged;
    constexpr uint16_t fragment_offset = 0x1FFF;
    if ((loadBig16(packet + 6) & fragment_offset) != 0 && hasPorts(facts->protocol))
        return PacketKind::fragment;
    return readPorts(packet + header, length - header, passage, facts);
}

PacketKind readIpv6Packet(const uint8_t* packet, int length, Passage passage, PacketFacts* facts) {
    if (length < ipv6_header) return PacketKind::damaged;
    const IpNumber source = ipv6Address(packet + 8), destination = ipv6Address(packet + 24);
    facts->is_ipv6 = true;
    facts->local = passage == Passage::leaves ? source : destination;
    facts->remote = passage == Passage::leaves ? destination : source;

    int at = ipv6_header;
    for (facts->protocol = packet[6]; isExtensionHeader(facts->protocol);) {
        constexpr int unit = 8;
        if (facts->protocol == fragment_header && passage == Passage::arrives) return PacketKind::fragment;
        if (at + unit > length) return PacketKind::damaged;
        int header = unit;
        if (facts->protocol == fragment_header) {
            constexpr uint16_t fragment_offset = 0xFFF8;
            if (loadBig16(packet + at + 2) & fragment_offset) return PacketKind::fragment;
        } else {
            header += unit * packet[at + 1];
        }
        facts->protocol = packet[at];
        at += header;
    }
    if (at > length) return PacketKind::damaged;
    return readPorts(packet + at, length - at, passage, facts);
}

} // namespace vireo
