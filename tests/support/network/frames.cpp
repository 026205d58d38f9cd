#include "tests/support/network/frames.h"

#include "tests/support/network/wire_port.h"

#include <algorithm>

namespace vireo {
namespace {

constexpr uint8_t icmpv6_protocol = 58, hops = 255;

Bytes big16(uint32_t value) {
    return {uint8_t(value >> 8), uint8_t(value)};
}
Bytes big32(uint32_t value) {
    return big16(value >> 16) + big16(value);
}
Bytes address(uint32_t network_order) {
    return big32(hostOrder(network_order));
}

void putSum(Bytes& data, size_t at, const Bytes& summed) {
    const uint16_t sum = internetSum(summed);
    std::memcpy(&data[at], &sum, sizeof sum);
}

Bytes pseudoHeader(const Ipv4Header& header, size_t length) {
    return address(header.from) + address(header.to) + Bytes{0, header.protocol} + big16(uint32_t(length));
}

} // namespace

Bytes operator+(Bytes first, const Bytes& second) {
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

uint16_t internetSum(const Bytes& data) {
    uint32_t sum = 0;
    for (size_t i = 0; i < data.size(); ++i)
        sum += i % 2 ? data[i] : data[i] << 8;
    while (sum >> 16)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return swap16(uint16_t(~sum));
}

Bytes ethernetFrame(uint16_t type, const Bytes& data, const Bytes& to) {
    Bytes frame = to + peer_station + big16(type) + data;
    frame.resize(std::max<size_t>(frame.size(), ethernet::smallest_frame));
    return frame;
}

Bytes ethernetFrame(uint16_t type, const Bytes& data) {
    return ethernetFrame(type, data, Bytes(test_station, test_station + mac_length));
}

Bytes ipv4Packet(const Ipv4Header& header, const Bytes& data) {
    Bytes start = Bytes{0x45, 0} + big16(uint32_t(20 + data.size())) + big16(header.id) +
                  big16(header.fragment) + Bytes{64, header.protocol, 0, 0} + address(header.from) +
                  address(header.to);
    putSum(start, 10, start);
    return start + data;
}

Bytes echoRequest(uint8_t code, const Bytes& data) {
    Bytes message = Bytes{8, code, 0, 0, 0, 1, 0, 1} + data;
    putSum(message, 2, message);
    return message;
}

Bytes udpSegment(const Ipv4Header& header, Ports ports, const Bytes& data) {
    Bytes segment = big16(ports.from) + big16(ports.to) + big16(uint32_t(8 + data.size())) + Bytes{0, 0} + data;
    putSum(segment, 6, pseudoHeader(header, segment.size()) + segment);
    return segment;
}

Bytes tcpSegment(const Ipv4Header& header, Ports ports, uint8_t flags, uint32_t sequence, uint32_t acknowledged,
                 uint16_t window) {
    Bytes segment = big16(ports.from) + big16(ports.to) + big32(sequence) + big32(acknowledged) +
                    Bytes{0x50, flags} + big16(window) + Bytes{0, 0, 0, 0};
    putSum(segment, 16, pseudoHeader(header, segment.size()) + segment);
    return segment;
}

Bytes ipv6Packet(uint8_t protocol, const Ipv6Bytes& from, const Ipv6Bytes& to, const Bytes& data) {
    return Bytes{0x60, 0, 0, 0} + big16(uint32_t(data.size())) + Bytes{protocol, hops} +
           Bytes(from.begin(), from.end()) + Bytes(to.begin(), to.end()) + data;
}

Bytes icmpv6(const Ipv6Bytes& from, const Ipv6Bytes& to, Bytes message) {
    const Bytes pseudo = Bytes(from.begin(), from.end()) + Bytes(to.begin(), to.end()) +
                         big32(uint32_t(message.size())) + Bytes{0, 0, 0, icmpv6_protocol};
    putSum(message, 2, pseudo + message);
    return ipv6Packet(icmpv6_protocol, from, to, message);
}

} // namespace vireo
