// From the stack to the wire: the firewall's say, and a queue for when the device is busy.

#include "net/hooks.h"
#include "net/stack_events.h"
#include "net/stack_lwip.h"

#include <cstring>

#include "lwip/etharp.h"
#include "lwip/ethip6.h"
#include "lwip/prot/ip4.h"

namespace vireo {
namespace {

constexpr size_t longest_queue = 512; // frames: some 6 ms of the gigabit port

// Only a packet's first fragment shows its ports, so the others share its verdict. lwIP sends them one behind the other.
bool firewallPasses(pbuf* packet) {
    static struct {
        uint32_t source = 0, destination = 0;
        uint16_t id = 0;
        bool passes = true;
    } first;
    const auto* header = static_cast<const ip_hdr*>(packet->payload);
    const uint16_t fragment = lwip_ntohs(IPH_OFFSET(header));
    if (fragment & IP_OFFMASK) {
        const bool same = first.source == header->src.addr && first.destination == header->dest.addr &&
                          first.id == IPH_ID(header);
        return same && first.passes;
    }
    PacketView view(packet);
    const bool passes = firewallHooks().ipv4Out(*view);
    if (fragment & IP_MF) first = {header->src.addr, header->dest.addr, IPH_ID(header), passes};
    return passes;
}

} // namespace

err_t sendIpv4(netif* stack, pbuf* packet, const ip4_addr_t* next) {
    if (ztFirewallEnabled && firewallHooks().ipv4Out && !firewallPasses(packet)) return ERR_OK;
    return etharp_output(stack, packet, next);
}

err_t sendIpv6(netif* stack, pbuf* packet, const ip6_addr_t* next) {
    if (ztFirewallEnabled && firewallHooks().ipv6Out) {
        PacketView view(packet);
        if (!firewallHooks().ipv6Out(*view)) return ERR_OK;
    }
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
