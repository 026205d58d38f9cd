#include "net/drivers/receive_checksum.h"

#include "net/stack/stack_start.h"
#include "platform/bytes.h"
#include "platform/io.h"

#include <algorithm>

namespace vireo {
namespace {

constexpr int pseudo_header = 20, protocol_at = 9, fragment_at = 6;
constexpr uint16_t more_fragments = 0x2000;
constexpr int tcp = 6, udp = 17, udp_sum_at = pseudo_header + 6;

uint16_t fold(uint64_t sum) {
    while (sum >> 16)
        sum = (sum & 0xFFFF) + (sum >> 16);
    return uint16_t(sum);
}

// The one's complement sum of bytes that begin on an even place of the packet.
uint16_t sumOf(const uint8_t* data, int length) {
    uint64_t sum = 0;
    for (; length >= 32; length -= 32, data += 32) {
        for (int at = 0; at < 32; at += 4)
            sum += loadLittle32(data + at);
    }
    for (; length >= 4; length -= 4, data += 4)
        sum += loadLittle32(data);
    if (length >= 2) sum += loadLittle16(data), data += 2, length -= 2;
    if (length) sum += *data;
    return fold(sum);
}

// Whether the RTL8139C+ found nothing wrong.
bool verdictClear(const Packet* packet, uint16_t failure) {
    const Cluster* cluster = packet->cluster;
    return cluster && cluster->pool && !(loadLittle16(cluster->memory) & failure);
}

// Null when the cluster has no room for one.
uint8_t* trailerOf(Packet* packet) {
    while (packet->next)
        packet = packet->next;
    const Cluster* cluster = packet->cluster;
    if (!cluster || !cluster->pool) return nullptr;
    constexpr uintptr_t boundary = 4;
    const auto end = reinterpret_cast<uintptr_t>(packet->data + packet->length);
    auto* trailer = reinterpret_cast<uint8_t*>((end + boundary - 1) / boundary * boundary);
    return trailer + sizeof(ChecksumTrailer) <= cluster->memory + cluster->size ? trailer : nullptr;
}

} // namespace

uint16_t kedvir_soft_in_cksum(const Packet* packet, int length) {
    uint64_t sum = 0;
    bool odd = false; // where the next buffer's first byte lies in its 16-bit word
    for (; packet && length > 0; packet = packet->next) {
        const int piece = std::min(packet->length, length);
        const uint16_t part = sumOf(packet->data, piece);
        sum += odd ? swap16(part) : part;
        odd ^= piece & 1;
        length -= piece;
    }
    if (length > 0) printf("cksum: out of data\n");
    return uint16_t(~fold(sum));
}

uint16_t in_rcvip_cksum(Packet* packet, int length) {
    return verdictClear(packet, ip_sum_failed) ? 0 : kedvir_soft_in_cksum(packet, length);
}

uint16_t in_rcvtcp_cksum(Packet* packet, int length) {
    return verdictClear(packet, tcp_sum_failed) ? 0 : kedvir_soft_in_cksum(packet, length);
}

uint16_t in_rcvudp_cksum(Packet* packet, int length) {
    return verdictClear(packet, udp_sum_failed) ? 0 : kedvir_soft_in_cksum(packet, length);
}

uint16_t in_rcv_cksum_umac(Packet* packet, int length) {
    uint16_t result;
    return flybyInCksum_umac(packet, length, &result) ? result : kedvir_soft_in_cksum(packet, length);
}

bool flybyInCksum_umac(Packet* packet, int length, uint16_t* result) {
    uint8_t* const trailer = trailerOf(packet);
    if (!trailer || loadLittle32(trailer + offsetof(ChecksumTrailer, marker)) != ChecksumTrailer::valid)
        return false;
    if (length <= pseudo_header || packet->length < pseudo_header) return false;
    if (loadBig16(packet->data + fragment_at) & more_fragments) return false;
    const int protocol = packet->data[protocol_at];
    if (protocol != tcp && protocol != udp) return false;

    const uint32_t hardware = loadLittle16(trailer + offsetof(ChecksumTrailer, sum));
    const bool sound = fold(uint32_t(length - pseudo_header + protocol) + hardware) == 0xFFFF;
    uint8_t udp_sum[2] = {1, 1};
    if (protocol == udp) packetCopyOut(packet, udp_sum_at, udp_sum, sizeof udp_sum);
    const bool sent_without = udp_sum[0] == 0 && udp_sum[1] == 0;

    storeLittle16(trailer + offsetof(ChecksumTrailer, sum), 0);
    storeLittle32(trailer + offsetof(ChecksumTrailer, marker), 0);
    if (!sound && !sent_without) return false;
    *result = 0;
    return true;
}

} // namespace vireo
