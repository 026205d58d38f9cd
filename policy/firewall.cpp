#include "policy/firewall.h"

#include "buffers/packet.h"
#include "datastore/dm.h"
#include "net/stack/hooks.h"
#include "platform/errors.h"
#include "policy/packet_facts.h"

#include <algorithm>
#include <cstring>

namespace vireo {

namespace {

std::unique_ptr<PacketFilter> filter;
FirewallTotals totals;

bool isLoopback(const PacketFacts& packet) {
    return packet.is_ipv6 ? packet.local == 1 : packet.local >> 24 == 127;
}

bool count(bool passes, FirewallTotals::Direction& direction) {
    ++(passes ? direction.passed : direction.dropped);
    return passes;
}

// The start of a packet in one piece. Headers that are longer than that are no honest ones.
class Headers {
public:
    explicit Headers(const Packet* packet) : bytes(packet->data), length(std::min(packet->length, longest)) {
        if (packet->length >= longest || !packet->next) return;
        length = packetCopyOut(packet, 0, copy_, longest);
        bytes = copy_;
    }
    const uint8_t* bytes;
    int length;

private:
    static constexpr int longest = 256;
    uint8_t copy_[longest];
};

bool judgeIpv4(const uint8_t* packet, int length, Passage passage, FirewallTotals::Direction& direction) {
    PacketFacts facts{};
    const PacketKind kind = readIpv4Packet(packet, length, passage, &facts);
    if (isLoopback(facts) || !filter) return true;
    return count(kind == PacketKind::complete && filter->passes(facts), direction);
}

bool judgeIpv6(const Packet* packet, Passage passage, FirewallTotals::Direction& direction) {
    const Headers headers(packet);
    PacketFacts facts{};
    const PacketKind kind = readIpv6Packet(headers.bytes, headers.length, passage, &facts);
    if (isLoopback(facts) || !filter) return true;
    if (kind == PacketKind::fragment && passage == Passage::arrives) return true;
    return count(kind == PacketKind::complete && filter->passes(facts), direction);
}

int ztFirewallDataGet(void*, void* buffer, Key key, int, int slot) {
    constexpr int error_unknown_counter = 0x03130015;
    if (key != key_firewall_drops && key != key_firewall_passes) return fail(error_unknown_counter);
    const PacketFilter::Counts counts = filter ? filter->counts(slot) : PacketFilter::Counts{};
    std::memcpy(buffer, key == key_firewall_drops ? &counts.drops : &counts.passes, sizeof counts.drops);
    return 0;
}

} // namespace

int ztFirewallInit() {
    for (const Key key : {key_firewall_drops, key_firewall_passes})
        if (dmCreateUint32(key, ztFirewallDataGet, nullptr, nullptr, 0, nullptr, PacketFilter::slots) < 0)
            return -1;
    setFirewallHooks({.ipv4In = ztFirewallValidateIPv4In,
                      .ipv4Out = ztFirewallValidateIPv4Out,
                      .ipv6In = ztFirewallValidateIPv6In,
                      .ipv6Whole = ztFirewallValidateIPv6Whole,
                      .ipv6Out = ztFirewallValidateIPv6Out});
    return 0;
}

// Judging makes no call of the kernel, so no task is in the middle of it now.
void setPacketFilter(std::unique_ptr<PacketFilter> new_filter) {
    ztFirewallEnabled = new_filter != nullptr;
    filter.swap(new_filter);
    totals = {};
}

bool ztFirewallValidateIPv4In(const Packet* packet) {
    const Headers headers(packet);
    return ztFirewallValidateIPv4BufferIn(headers.bytes, headers.length);
}

bool ztFirewallValidateIPv4BufferIn(const uint8_t* packet, int length) {
    return judgeIpv4(packet, length, Passage::arrives, totals.ipv4_in);
}

bool ztFirewallValidateIPv4Out(const Packet* packet) {
    const Headers headers(packet);
    return judgeIpv4(headers.bytes, headers.length, Passage::leaves, totals.ipv4_out);
}

bool ztFirewallValidateIPv6In(const Packet* packet) {
    return judgeIpv6(packet, Passage::arrives, totals.ipv6_in);
}

bool ztFirewallValidateIPv6Whole(const Packet* packet) {
    return judgeIpv6(packet, Passage::whole, totals.ipv6_in);
}

bool ztFirewallValidateIPv6Out(const Packet* packet) {
    return judgeIpv6(packet, Passage::leaves, totals.ipv6_out);
}

const FirewallTotals& firewallTotals() {
    return totals;
}

} // namespace vireo
