#include "policy/firewall.h"

#include "buffers/packet.h"
#include "tests/support/network/frames.h"
#include "tests/support/network/wire_port.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr uint8_t icmp = 1, tcp = 6, udp = 17, icmp6 = 58, no_next_header = 59;
constexpr uint8_t hop_by_hop = 0, routing = 43, fragment = 44, destination_options = 60;
constexpr Ipv6Bytes card{0x20, 1, 0xD, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3},
    friendly{0x20, 1, 0xD, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9},
    stranger{0x20, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9},
    loopback{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1},
    marked_link_local{0xFE, 0x80, 0, 7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9};

constexpr IpNumber ipv6Number(const Ipv6Bytes& bytes) {
    IpNumber number = 0;
    for (const uint8_t byte : bytes)
        number = number << 8 | byte;
    return number;
}

constexpr AddressSpan every_ipv4{0, 0xFFFFFFFF}, every_ipv6{0, ~IpNumber{0}};
constexpr IpNumber peer_number = 0x0A010209;

enum Slots { stranger_drop, print_allow, echo_drop, web_allow, dns_allow, link_local_allow, other_drop };

// The port 9100 is for friends, pings for nobody, and the rest falls through to a default that drops.
std::unique_ptr<PacketFilter> makeFilter() {
    auto filter = std::make_unique<PacketFilter>();
    const ServicePorts printing{tcp, {9100, 9102}, {}}, web{tcp, {80, 80}, {}}, dns{udp, {}, {53, 53}};
    const ServicePorts echo{icmp, {8, 8}, {}}, echo6{icmp6, {128, 128}, {}};
    const IpNumber far = ipv6Number(stranger);
    filter->setRule(stranger_drop, {false, AddressPair{true, every_ipv6, {far, far}}, {}});
    filter->setRule(print_allow,
                    {true, AddressPair{false, every_ipv4, {peer_number, peer_number}}, {printing}});
    filter->setRule(echo_drop, {false, {}, {echo, echo6}});
    filter->setRule(web_allow, {true, {}, {web}});
    filter->setRule(dns_allow, {true, {}, {dns}});
    const IpNumber nine = ipv6Number({0xFE, 0x80, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9});
    filter->setRule(link_local_allow, {true, AddressPair{true, every_ipv6, {nine, nine}}, {}});
    filter->setRule(other_drop, {false, {}, {{tcp, {}, {}}, {udp, {}, {}}, {icmp, {}, {}}, {icmp6, {}, {}}}});
    return filter;
}

// ------------------------------------------------------------------------------------------------------ packets by hand

struct Way {
    uint32_t from, to;
};
constexpr Way in{peer_address, test_address}, out{test_address, peer_address},
    foreign{ipv4(10, 9, 9, 9), test_address};

Bytes ip4(uint8_t protocol, Way way, const Bytes& data, uint16_t fragment_field = 0) {
    return ipv4Packet({.protocol = protocol, .from = way.from, .to = way.to, .fragment = fragment_field}, data);
}
Bytes ports(uint16_t from, uint16_t to) {
    return {uint8_t(from >> 8), uint8_t(from), uint8_t(to >> 8), uint8_t(to), 0, 0, 0, 0};
}
Bytes withOptions(Bytes packet) {
    packet[0] = 0x47;
    packet.insert(packet.begin() + 20, {0, 80, 0, 80, 1, 1, 1, 1}); // looks like ports
    return packet;
}
Bytes header(uint8_t next, uint8_t units = 0) {
    Bytes bytes(8u * (1u + units));
    bytes[0] = next;
    bytes[1] = units;
    return bytes;
}
Bytes fragmentHeader(uint8_t next, uint16_t offset, bool more) {
    return {next, 0, uint8_t(offset >> 8), uint8_t((offset & 0xF8) | more), 0, 0, 0, 1};
}

// ---------------------------------------------------------------------------------------------------------- the cases

// The packet as a driver or the stack may hand it over: whole, or cut into buffers.
Packet* packetOf(const Bytes& bytes, size_t first) {
    first = std::min(first, bytes.size());
    Packet* packet = packetFrom(bytes.data(), int(first));
    if (first < bytes.size()) packet->next = packetFrom(&bytes[first], int(bytes.size() - first));
    return packet;
}

using Hook = bool (*)(const Packet*);
bool flat(const Packet* packet) {
    uint8_t bytes[2000];
    return ztFirewallValidateIPv4BufferIn(bytes, packetCopyOut(packet, 0, bytes, sizeof bytes));
}
constexpr Hook in4 = ztFirewallValidateIPv4In, out4 = ztFirewallValidateIPv4Out, in6 = ztFirewallValidateIPv6In,
               whole6 = ztFirewallValidateIPv6Whole, out6 = ztFirewallValidateIPv6Out;

enum Verdict { drops, passes, passes_uncounted };

uint32_t counted() {
    const FirewallTotals& all = firewallTotals();
    uint32_t sum = 0;
    for (const auto& direction : {all.ipv4_in, all.ipv4_out, all.ipv6_in, all.ipv6_out})
        sum += direction.passed + direction.dropped;
    return sum;
}

TEST(Firewall, JudgesByAddressesPortsAndMessageTypesBehindEveryHeader) {
    const Bytes print = ports(40000, 9100), answer = ports(9100, 40000), web = ports(40000, 80),
                telnet = ports(40000, 23), ping = {8, 0, 0, 0}, pong = {0, 0, 0, 0};
    const struct {
        const char* what;
        Hook hook;
        Bytes packet;
        Verdict verdict;
    } cases[] = {
        {"a friend prints", in4, ip4(tcp, in, print), passes},
        {"and gets the answer", out4, ip4(tcp, out, answer), passes},
        {"a stranger prints", in4, ip4(tcp, foreign, print), drops},
        {"the last port of the range", in4, ip4(tcp, in, ports(1, 9102)), passes},
        {"one port further", in4, ip4(tcp, in, ports(1, 9103)), drops},
        {"ports the wrong way round", in4, ip4(tcp, in, answer), drops},
        {"the same ports by UDP", in4, ip4(udp, in, print), drops},
        {"our question to a name server", out4, ip4(udp, out, ports(5000, 53)), passes},
        {"its answer", in4, ip4(udp, in, ports(53, 5000)), passes},
        {"captured frames too", flat, ip4(tcp, in, print), passes},
        {"captured from a stranger", flat, ip4(tcp, foreign, print), drops},
        {"options hide no port", in4, withOptions(ip4(tcp, in, telnet)), drops},
        {"options stand in no port's way", in4, withOptions(ip4(tcp, in, print)), passes},
        {"ping", in4, ip4(icmp, in, ping), drops},
        {"what no rule names is dropped", in4, ip4(47, in, {}), drops},
        {"loopback", in4, ip4(tcp, {peer_address, ipv4(127, 0, 0, 1)}, telnet), passes_uncounted},
        {"ends before its ports", in4, ip4(tcp, in, {0x9C, 0x40, 0}), drops},
        {"ends before its message type", in4, ip4(icmp, in, {}), drops},
        {"a header longer than the packet", in4, Bytes{0x4F} + Bytes(19), drops},
        {"a header of 4 bytes", in4, Bytes{0x41} + Bytes(30), drops},
        {"half a header", in4, Bytes{0x45, 0, 0, 9}, drops},
        {"nothing at all", flat, {}, drops},
        {"a later fragment alone", flat, ip4(tcp, in, print, 0x2010), drops},

        {"IPv6 web", in6, ipv6Packet(tcp, friendly, card, web), passes},
        {"IPv6 telnet", in6, ipv6Packet(tcp, friendly, card, telnet), drops},
        {"IPv6 from a stranger", in6, ipv6Packet(tcp, stranger, card, web), drops},
        {"IPv6 answer to a stranger", out6, ipv6Packet(tcp, card, stranger, ports(80, 40000)), drops},
        {"IPv6 ping", in6, ipv6Packet(icmp6, friendly, card, {128, 0, 0, 0}), drops},
        {"IPv6 that no rule names passes", in6, ipv6Packet(no_next_header, friendly, card, {}), passes},
        {"IPv6 loopback", in6, ipv6Packet(tcp, loopback, loopback, telnet), passes_uncounted},
        {"the interface's number in an address", in6, ipv6Packet(tcp, marked_link_local, card, telnet), passes},
        {"telnet behind hop-by-hop options", in6, ipv6Packet(hop_by_hop, friendly, card, header(tcp) + telnet),
         drops},
        {"telnet behind all options", in6,
         ipv6Packet(hop_by_hop, friendly, card,
                    header(routing, 2) + header(destination_options) + header(tcp, 1) + telnet),
         drops},
        {"web behind options", in6, ipv6Packet(destination_options, friendly, card, header(tcp, 3) + web),
         passes},
        {"options longer than the packet", in6,
         ipv6Packet(destination_options, friendly, card, header(no_next_header)), passes},
        {"options that lie about their length", in6,
         ipv6Packet(destination_options, friendly, card, {no_next_header, 9, 0, 0, 0, 0, 0, 0}), drops},
        {"IPv6 that ends before its ports", in6, ipv6Packet(tcp, friendly, card, {1, 2, 3}), drops},
        {"half an IPv6 header", in6, Bytes{0x60, 0, 0, 0, 0, 0, tcp, 1}, drops},
        {"a fragment waits for the rest", in6,
         ipv6Packet(fragment, friendly, card, fragmentHeader(tcp, 0, true) + telnet), passes_uncounted},
        {"also behind options", in6,
         ipv6Packet(hop_by_hop, friendly, card, header(fragment) + fragmentHeader(tcp, 8, false) + telnet),
         passes_uncounted},
        {"then the whole is judged", whole6, ipv6Packet(tcp, friendly, card, telnet), drops},
        {"and found good", whole6, ipv6Packet(tcp, friendly, card, web), passes},
        {"a fragment that is the whole", whole6,
         ipv6Packet(fragment, friendly, card, fragmentHeader(tcp, 0, false) + telnet), drops},
        {"the first fragment of ours", out6,
         ipv6Packet(fragment, card, friendly, fragmentHeader(tcp, 0, true) + ports(80, 9)), passes},
        {"a later one alone", out6,
         ipv6Packet(fragment, card, friendly, fragmentHeader(tcp, 8, true) + ports(80, 9)), drops},
    };
    setPacketFilter(makeFilter());
    for (const auto& it : cases)
        for (const size_t first : {size_t{2000}, size_t{21}, size_t{3}}) {
            Packet* packet = packetOf(it.packet, first);
            const uint32_t before = counted();
            EXPECT_EQ(it.hook(packet), it.verdict != drops) << it.what;
            EXPECT_EQ(counted() - before, it.verdict == passes_uncounted ? 0u : 1u) << it.what;
            m_freem(packet);
        }
    setPacketFilter(nullptr);
}

TEST(Firewall, TheFirstRuleThatFitsDecidesAndCounts) {
    PacketFilter filter;
    const PacketFacts print{false, tcp, 9100, 40000, 0x0A010203, peer_number};
    EXPECT_FALSE(filter.passes(print));
    filter.setRule(24, {false, {}, {}});
    filter.setRule(13, {true, {}, {{tcp, {9100, 9100}, {}}}});
    EXPECT_TRUE(filter.passes(print));
    filter.setRule(3, {false, {}, {{0, {9100, 9100}, {}}}}); // a service of any protocol
    EXPECT_FALSE(filter.passes(print));
    EXPECT_FALSE(filter.passes(print));
    EXPECT_EQ(filter.counts(13).passes, 1u);
    EXPECT_EQ(filter.counts(3).drops, 2u);
    EXPECT_EQ(filter.counts(24).drops, 0u);
}

} // namespace
} // namespace vireo
