#include "net/ipconfig/traffic_watch.h"

#include "net/ipconfig/addresses.h"
#include "platform/bytes.h"

namespace vireo {

namespace {

constexpr uint32_t static_default_address = ipv4(192, 0, 0, 192);

bool senses = false;
uint32_t link_local_packets = 0, other_packets = 0;

uint32_t claimed = 0; // the candidate; 0: nobody watches
int conflicts = 0;

} // namespace

void startTcpBpfSensingFilter() {
    link_local_packets = other_packets = 0;
    senses = true;
}
void stopTcpBpfSensingFilter() {
    senses = false;
}
uint32_t tcpDefaultIPAuto() {
    return link_local_packets;
}
uint32_t tcpDefaultIPEnterprise() {
    return other_packets;
}

void countSender(uint32_t sender) {
    const bool has_no_address_yet = (sender & 0xFFFF) == 0;
    if (!senses || sender == static_default_address || has_no_address_yet) return;
    ++(isLinkLocal(sender) ? link_local_packets : other_packets);
}

void startTcpBpfArpFilter(uint32_t candidate) {
    claimed = candidate;
    conflicts = 0;
}
void stopTcpBpfArpFilter() {
    claimed = 0;
}
int addressConflicts() {
    return conflicts;
}

void judgeArp(uint32_t sender, uint32_t target) {
    const bool somebody_probes = sender == 0 && target == claimed;
    if (claimed != 0 && (sender == claimed || somebody_probes)) ++conflicts;
}

} // namespace vireo
