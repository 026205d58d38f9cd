// Packets of any kind against a firewall with rules, and records of any kind against the validators. However a packet is cut into
// buffers, the answer is the same.

#include "buffers/packet.h"
#include "policy/firewall.h"
#include "policy/validators.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace vireo {
namespace {

constexpr uint8_t tcp = 6, icmpv6 = 58;

std::unique_ptr<PacketFilter> someFilter() {
    auto filter = std::make_unique<PacketFilter>();
    constexpr IpNumber everything = ~IpNumber{0};
    filter->setRule(2, {true, AddressPair{true, {0, everything}, {0, everything}}, {{icmpv6, {133, 136}, {}}}});
    filter->setRule(
        13, {true, AddressPair{false, {0, everything}, {0x0A000000, 0x0AFFFFFF}}, {{tcp, {9100, 9102}, {}}}});
    filter->setRule(24, {false, {}, {}});
    return filter;
}

Packet* packetOf(const uint8_t* data, int length, int first) {
    first = std::min(first, length);
    Packet* packet = packetFrom(data, first);
    packet->next = packetFrom(data + first, length - first);
    return packet;
}

void judge(const uint8_t* data, int length, int cut) {
    setPacketFilter(someFilter());
    Packet *whole = packetFrom(data, length), *parts = packetOf(data, length, cut);
    for (const auto hook : {ztFirewallValidateIPv4In, ztFirewallValidateIPv4Out, ztFirewallValidateIPv6In,
                            ztFirewallValidateIPv6Whole, ztFirewallValidateIPv6Out})
        if (hook(whole) != hook(parts)) std::abort();
    if (ztFirewallValidateIPv4In(whole) != ztFirewallValidateIPv4BufferIn(data, length)) std::abort();
    m_freem(whole);
    m_freem(parts);
}

template<class Record>
void validate(int (*validator)(Key, const void*), const uint8_t* data, size_t size) {
    // On the heap, so that reading behind its end is seen.
    auto record = std::make_unique<Record>();
    std::memcpy(static_cast<void*>(record.get()), data, std::min(size, sizeof(Record)));
    for (const Key key : {key_policy_rules, key_high_rules, key_high_services})
        validator(key, record.get());
}

} // namespace
} // namespace vireo

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    if (size < 2) return 0;
    const uint8_t kind = data[0], cut = data[1];
    data += 2;
    size -= 2;
    switch (kind % 8) {
    case 0:
        return validate<PmService>(validatePmService, data, size), 0;
    case 1:
        return validate<PmIdPolicy>(validatePmIdPolicy, data, size), 0;
    case 2:
        return validate<PmServicePolicy>(validatePmServicePolicy, data, size), 0;
    case 3:
        return validate<PmRule>(validatePmRule, data, size), 0;
    default:
        return judge(data, int(size), cut), 0;
    }
}
