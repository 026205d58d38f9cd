// From the stack to the wire: the firewall's say, and a queue for when the device is busy.

#include "net/stack/hooks.h"
#include "net/stack/stack_events.h"
#include "net/stack/stack_lwip.h"

#include "lwip/etharp.h"
#include "lwip/ethip6.h"
#include "lwip/prot/ip4.h"
#include "lwip/prot/ip6.h"

namespace vireo {
namespace {

constexpr size_t longest_queue = 512; // frames: some 6 ms of the gigabit port

// Only a packet's first fragment shows its ports, so the others share its verdict. lwIP sends them one behind
// the other.
struct Fragment {
    bool is_part = false, is_first = true;
    uint32_t id = 0;
};
Fragment ipv4Fragment(const pbuf* packet) {
    const auto* header = static_cast<const ip_hdr*>(packet->payload);
    const uint16_t fragment = lwip_ntohs(IPH_OFFSET(header));
    return {(fragment & (IP_MF | IP_OFFMASK)) != 0, (fragment & IP_OFFMASK) == 0, IPH_ID(header)};
}
Fragment ipv6Fragment(const pbuf* packet) {
    ip6_frag_hdr fragment;
    if (IP6H_NEXTH(static_cast<const ip6_hdr*>(packet->payload)) != IP6_NEXTH_FRAGMENT ||
        pbuf_copy_partial(packet, &fragment, sizeof fragment, IP6_HLEN) != sizeof fragment)
        return {};
    return {true, (lwip_ntohs(fragment._fragment_offset) & IP6_FRAG_OFFSET_MASK) == 0,
            fragment._identification};
}

bool firewallPasses(pbuf* packet, const Fragment& fragment, bool (*judge)(const Packet*)) {
    static uint32_t passing_id = 0;
    static bool is_passing = false; // the packet whose fragments are being sent
    if (!fragment.is_first) return is_passing && passing_id == fragment.id;
    PacketView view(packet);
    const bool passes = judge(*view);
    if (fragment.is_part) {
        is_passing = passes;
        passing_id = fragment.id;
    }
    return passes;
}

} // namespace

err_t sendIpv4(netif* stack, pbuf* packet, const ip4_addr_t* next) {
    if (ztFirewallEnabled && firewallHooks().ipv4Out &&
        !firewallPasses(packet, ipv4Fragment(packet), firewallHooks().ipv4Out))
        return ERR_OK;
    return etharp_output(stack, packet, next);
}

err_t sendIpv6(netif* stack, pbuf* packet, const ip6_addr_t* next) {
    if (ztFirewallEnabled && firewallHooks().ipv6Out &&
        !firewallPasses(packet, ipv6Fragment(packet), firewallHooks().ipv6Out))
        return ERR_OK;
    return ethip6_output(stack, packet, next);
}

err_t sendFrame(netif* stack, pbuf* frame) {
    Interface& interface = *interfaceOf(stack);
    if (interface.waiting.size() >= longest_queue) {
        ++interface.device->mib.out_discards;
        return ERR_MEM;
    }
    pbuf_ref(frame); // TCP sees that the device still has it, and does not send it anew meanwhile
    Packet* packet = packetOfBuffer(frame);
    if (!packet) return ERR_MEM;
    interface.waiting.push_back(packet);
    if (interface.waiting.size() == 1) sendWaiting(interface);
    return ERR_OK;
}

void sendWaiting(Interface& interface) {
    while (!interface.waiting.empty()) {
        Packet* packet = interface.waiting.front();
        if (muxSend(interface.ipv4, packet) == end_busy) return;
        interface.waiting.pop_front();
    }
}

} // namespace vireo
