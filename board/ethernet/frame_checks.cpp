#include "board/ethernet/frame_checks.h"

#include <bit>

namespace ethernet {

static_assert(std::endian::native == std::endian::little);

uint16_t onesSum(Frame bytes) {
    uint64_t sum = 0, carries = 0;
    const auto add = [&](uint64_t words) {
        sum += words;
        carries += sum < words;
    };
    uint64_t words = 0;
    for (; bytes.size() >= sizeof words; bytes = bytes.subspan(sizeof words)) {
        std::memcpy(&words, bytes.data(), sizeof words);
        add(words);
    }
    words = 0;
    std::memcpy(&words, bytes.data(), bytes.size());
    add(words);
    sum = (sum & 0xFFFFFFFF) + (sum >> 32) + carries;
    while (sum >> 16)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return __builtin_bswap16(static_cast<uint16_t>(sum));
}

uint32_t addressHash(const uint8_t* address) {
    constexpr uint32_t polynomial = 0x04C11DB7;
    uint32_t crc = 0xFFFFFFFF;
    for (size_t i = 0; i < address_size; ++i)
        for (int bit = 0; bit < 8; ++bit)
            crc = crc << 1 ^ ((crc >> 31 ^ (address[i] >> bit & 1)) ? polynomial : 0);
    return crc;
}

namespace {

constexpr size_t least_ip_header = 20;
constexpr uint8_t protocol_tcp = 6, protocol_udp = 17;
constexpr uint16_t ethertype_ip = 0x0800, fragment_bits = 0x3FFF; // more fragments, or an offset

uint16_t word(Frame bytes, size_t at) {
    return static_cast<uint16_t>(bytes[at] << 8 | bytes[at + 1]);
}

// With the sum of addresses, protocol and length in front, a right checksum makes everything add up to all ones.
bool payloadFails(Frame packet, size_t header, uint8_t protocol) {
    const Frame payload = packet.subspan(header);
    if (protocol == protocol_udp && (payload.size() < 8 || word(payload, 6) == 0))
        return payload.size() < 8; // 0: not summed
    const uint32_t sum =
        onesSum(packet.subspan(12, 8)) + protocol + static_cast<uint32_t>(payload.size()) + onesSum(payload);
    return (sum & 0xFFFF) + (sum >> 16) != 0xFFFF;
}

} // namespace

Verdict judge(Frame frame) {
    if (frame.size() < header_size + least_ip_header || word(frame, 12) != ethertype_ip) return {};
    Frame packet = frame.subspan(header_size);
    const size_t header = (packet[0] & 15) * size_t{4}, total = word(packet, 2);
    if (packet[0] >> 4 != 4 || header < least_ip_header || total < header || total > packet.size())
        return {Verdict::other_ip, true, false};
    packet = packet.first(total);

    Verdict verdict{Verdict::other_ip, onesSum(packet.first(header)) != 0xFFFF, false};
    const uint8_t protocol = packet[9];
    if (protocol != protocol_tcp && protocol != protocol_udp) return verdict;
    verdict.protocol = protocol == protocol_tcp ? Verdict::tcp : Verdict::udp;
    const bool is_part = word(packet, 6) & fragment_bits;
    verdict.payload_failed = is_part || payloadFails(packet, header, protocol);
    return verdict;
}

} // namespace ethernet
