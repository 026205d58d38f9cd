#include "net/ipconfig/capabilities.h"

#include "datastore/dm.h"
#include "net/ipconfig/device_facts.h"
#include "settings/addresses.h"
#include "settings/printer.h"
#include "settings/tcp_ip.h"

namespace vireo {

namespace {

enum SlotKind : uint32_t { slot_extended_io = 2, slot_extended_io_2 = 4, slot_usb = 6 };
constexpr uint32_t level_of_document_senders = 0x104;

bool holds(Key key, uint32_t value = 1, int index = 0) {
    return dmGetUint32D(key, ~value, index) == value;
}

} // namespace

// clang-format off
bool isEthernet()  { return holds(key_port_type, port_ethernet); }
bool isWLAN()      { return holds(key_port_type, port_wlan); }
bool isTokenRing() { return holds(key_port_type, port_token_ring); }
bool isUSB()       { return holds(key_backplane_type, slot_usb); }

bool isLPDPrint()  { return holds(0x080900E9); }
bool isFTPPrint()  { return holds(0x080900EA); }
bool is9100Print() { return holds(0x080900EB); }
bool isIPPPrint()  { return holds(0x080900EC); }
bool isSMTPPrint() { return holds(0x080900EE); }
bool isDMPrint()   { return holds(0x080300B3); }
bool isQSPrint()   { return holds(0x080300B1); }
bool isRPPrint()   { return holds(0x080300B2); }

bool isIPX()       { return holds(0x080300B0); }
bool isATK()       { return holds(0x08020013); }
bool isLLC()       { return holds(0x080900DC); }
bool isMFP()       { return holds(0x08400003); }
bool isIcmpTimestampEnabled() { return holds(key_icmp_timestamps); }
// clang-format on

bool isExtendedIO() {
    return isUSB() || holds(key_backplane_type, slot_extended_io) ||
           holds(key_backplane_type, slot_extended_io_2);
}
bool isTCPPrint() {
    return isLPDPrint() || isFTPPrint() || is9100Print() || isIPPPrint() || isSMTPPrint();
}

bool isDocumentSender(int port) {
    return holds(key_protocol_level, level_of_document_senders, port);
}
bool isPrintCapable(int port) {
    return !isDocumentSender(port);
}
bool isPrintCapable() {
    for (int port = 0; port < tcpGetPorts(); ++port)
        if (isPrintCapable(port)) return true;
    return false;
}

} // namespace vireo
