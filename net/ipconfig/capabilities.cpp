#include "net/ipconfig/capabilities.h"

#include "datastore/dm.h"
#include "net/ipconfig/device_facts.h"
#include "settings/addresses.h"
#include "settings/appletalk.h"
#include "settings/device.h"
#include "settings/llc.h"
#include "settings/netware.h"
#include "settings/printer.h"
#include "settings/printing.h"
#include "settings/tcp_ip.h"

namespace vireo {

namespace {

constexpr uint32_t level_of_document_senders = 0x104;

bool holds(Key key, uint32_t value = 1, int index = 0) {
    return dmGetUint32D(key, ~value, index) == value;
}

} // namespace

// clang-format off
bool isEthernet()  { return holds(key_port_type, port_ethernet); }
bool isWLAN()      { return holds(key_port_type, port_wlan); }
bool isTokenRing() { return holds(key_port_type, port_token_ring); }
bool isUSB()       { return holds(key_backplane_type, backplane_usb); }

bool isLPDPrint()  { return holds(key_lpd_state); }
bool isFTPPrint()  { return holds(key_ftp_state); }
bool is9100Print() { return holds(key_raw_port_state); }
bool isIPPPrint()  { return holds(key_ipp_state); }
bool isSMTPPrint() { return holds(0x080900EE); }
bool isDMPrint()   { return holds(key_direct_mode); }
bool isQSPrint()   { return holds(key_queue_server); }
bool isRPPrint()   { return holds(key_remote_printer); }

bool isIPX()       { return holds(key_ipx_package); }
bool isATK()       { return holds(key_appletalk_printing); }
bool isLLC()       { return holds(key_llc_package); }
bool isMFP()       { return holds(key_is_multifunction); }
bool isIcmpTimestampEnabled() { return holds(key_icmp_timestamps); }
// clang-format on

bool isExtendedIO() {
    return isUSB() || holds(key_backplane_type, backplane_ex) || holds(key_backplane_type, backplane_ex_2);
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
