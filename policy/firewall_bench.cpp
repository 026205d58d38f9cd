// What the firewall costs each packet: with every rule in use, and the packet fitting only the last one.

#include "buffers/packet.h"
#include "net/stack/hooks.h"
#include "policy/firewall.h"
#include "tests/support/network/frames.h"

#include <benchmark/benchmark.h>

namespace vireo {
namespace {

constexpr uint8_t tcp = 6, udp = 17;

// Rules as the built-in ones are, ten with templates of services out of a table of 64, and a default.
std::unique_ptr<PacketFilter> fullFilter(int services_each) {
    auto filter = std::make_unique<PacketFilter>();
    for (int slot = 0; slot < 13; ++slot)
        filter->setRule(
            slot, {true, AddressPair{slot % 2 != 0, {1, 2}, {0, ~IpNumber{0}}}, {{udp, {}, {5353, 5353}}}});
    for (int slot = 13; slot < PacketFilter::slots - 1; ++slot) {
        FilterRule rule{false, {}, {}};
        for (int i = 0; i < services_each; ++i) {
            const auto port = uint16_t(1000 + (slot * services_each + i) % 64);
            rule.services.push_back({i % 2 ? tcp : udp, {port, port}, {}});
        }
        filter->setRule(slot, std::move(rule));
    }
    filter->setRule(PacketFilter::slots - 1, {true, {}, {}});
    return filter;
}

void BM_FirewallPacket(benchmark::State& state) {
    const Ipv4Header header{.protocol = tcp, .from = ipv4(10, 1, 2, 9), .to = ipv4(10, 1, 2, 3)};
    const Bytes bytes = ipv4Packet(header, Bytes(1460));
    Packet* packet = packetFrom(bytes.data(), int(bytes.size()));
    setPacketFilter(state.range(0) ? fullFilter(int(state.range(0))) : nullptr);
    for (auto _ : state) // as the stack asks
        benchmark::DoNotOptimize(!ztFirewallEnabled || ztFirewallValidateIPv4In(packet));
    setPacketFilter(nullptr);
    m_freem(packet);
}
BENCHMARK(BM_FirewallPacket)->ArgName("services")->Arg(0)->Arg(1)->Arg(8)->Arg(64);

void BM_FirewallIpv6Packet(benchmark::State& state) {
    const Bytes bytes = ipv6Packet(tcp, peer_ipv6, all_nodes, Bytes(1440));
    Packet* packet = packetFrom(bytes.data(), int(bytes.size()));
    setPacketFilter(fullFilter(8));
    for (auto _ : state)
        benchmark::DoNotOptimize(ztFirewallValidateIPv6In(packet));
    setPacketFilter(nullptr);
    m_freem(packet);
}
BENCHMARK(BM_FirewallIpv6Packet);

} // namespace
} // namespace vireo
