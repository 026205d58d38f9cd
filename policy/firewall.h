#pragma once

// The firewall between the network stack and the wire. While a policy is in force, the stack asks it about every packet; it
// answers pass or drop, counts, and changes nothing. A new policy takes the old one's place between two packets.

#include "policy/packet_filter.h"
#include "settings/key.h"

#include <memory>

namespace vireo {

struct Packet;

// For each rule, in the order in which they are tried, since the rules were last loaded
inline constexpr Key key_firewall_drops = 0x08540000, key_firewall_passes = 0x08540001;

int ztFirewallInit(); // start-up only, after the data store: the firewall is off. 0, or -1

void setPacketFilter(std::unique_ptr<PacketFilter> filter); // null switches the firewall off

// What the stack asks, each time with the IP header first. False drops the packet.
bool ztFirewallValidateIPv4In(const Packet* packet);
bool ztFirewallValidateIPv4Out(const Packet* packet);
bool ztFirewallValidateIPv4BufferIn(const uint8_t* packet, int length);
bool ztFirewallValidateIPv6In(const Packet* packet);    // fragments pass, uncounted: the whole packet is judged
bool ztFirewallValidateIPv6Whole(const Packet* packet); // put together from fragments
bool ztFirewallValidateIPv6Out(const Packet* packet);

struct FirewallTotals {
    struct Direction {
        uint32_t passed = 0, dropped = 0;
    };
    Direction ipv4_in, ipv4_out, ipv6_in, ipv6_out; // since the rules were last loaded
};
const FirewallTotals& firewallTotals();

} // namespace vireo
