#pragma once

// Listening to other stations before there is an address. Two tasks read the port's capture devices: one counts
// who talks on this network, the other notices who else wants the link-local address that AutoIP is about to
// take.

#include <cstdint>

namespace vireo {

void startTcpBpfSensingFilter();
void stopTcpBpfSensingFilter();
uint32_t tcpDefaultIPAuto();       // packets heard from link-local addresses
uint32_t tcpDefaultIPEnterprise(); // and from others
void countSender(uint32_t sender); // one packet, by its sender's address

void startTcpBpfArpFilter(uint32_t candidate);
void stopTcpBpfArpFilter();
int addressConflicts();                          // ARP packets of others for the candidate
void judgeArp(uint32_t sender, uint32_t target); // one ARP packet, by its two addresses

} // namespace vireo
