#include "net/ipconfig/datagram.h"

#include "net/drivers/end.h"
#include "platform/bytes.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr size_t ip_header = 20, udp_header = 8;
constexpr uint8_t protocol_udp_number = 17, version_and_length = 0x45, time_to_live = 32;
constexpr uint16_t dont_fragment = 0x4000, fragment_bits = 0x3FFF;

uint32_t sum(std::span<const uint8_t> bytes, uint32_t start = 0) {
    for (size_t i = 0; i + 1 < bytes.size(); i += 2)
        start += loadBig16(&bytes[i]);
    return bytes.size() % 2 ? start + (uint32_t{bytes.back()} << 8) : start;
}

uint16_t checksum(uint32_t sum) {
    while (sum >> 16)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return static_cast<uint16_t>(~sum);
}

} // namespace

std::vector<uint8_t> udpDatagram(uint32_t source, uint32_t destination, uint16_t source_port,
                                 uint16_t destination_port, std::span<const uint8_t> data) {
    static uint16_t identification = 0;
    std::vector<uint8_t> packet(ip_header + udp_header + data.size());
    const auto udp_length = static_cast<uint32_t>(udp_header + data.size());
    packet[0] = version_and_length;
    storeBig16(&packet[2], static_cast<uint32_t>(packet.size()));
    storeBig16(&packet[4], ++identification);
    storeBig16(&packet[6], dont_fragment);
    packet[8] = time_to_live;
    packet[9] = protocol_udp_number;
    storeLittle32(&packet[12], source);
    storeLittle32(&packet[16], destination);
    storeBig16(&packet[10], checksum(sum({packet.data(), ip_header})));

    uint8_t* udp = &packet[ip_header];
    storeBig16(udp, source_port);
    storeBig16(udp + 2, destination_port);
    storeBig16(udp + 4, udp_length);
    std::copy(data.begin(), data.end(), udp + udp_header);
    // The addresses count too, and a sum of 0 would mean that there is none.
    const uint32_t with_addresses = sum({&packet[12], 8}, protocol_udp_number + udp_length);
    const uint16_t check = checksum(sum({udp, udp_length}, with_addresses));
    storeBig16(udp + 6, check ? check : 0xFFFF);
    return packet;
}

std::span<const uint8_t> udpData(std::span<const uint8_t> packet, uint16_t port) {
    if (packet.size() < ip_header + udp_header || packet[0] >> 4 != 4 || packet[9] != protocol_udp_number)
        return {};
    const size_t header = (packet[0] & 15u) * 4, total = loadBig16(&packet[2]);
    if (loadBig16(&packet[6]) & fragment_bits || header < ip_header || total > packet.size() ||
        header + udp_header > total)
        return {};
    const auto udp = packet.subspan(header, total - header);
    const size_t length = loadBig16(&udp[4]);
    if (loadBig16(&udp[2]) != port || length < udp_header || length > udp.size()) return {};
    return udp.subspan(udp_header, length - udp_header);
}

int isForDhcpClient(const uint8_t* frame, int length) {
    constexpr uint16_t type_ipv4 = 0x0800;
    if (length <= ethernet_header || loadBig16(frame + 2 * mac_length) != type_ipv4) return 0;
    const std::span packet(frame + ethernet_header, static_cast<size_t>(length - ethernet_header));
    return udpData(packet, dhcp_client_port).empty() ? 0 : length;
}

} // namespace vireo
