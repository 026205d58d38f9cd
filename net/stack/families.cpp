#include "net/stack/families.h"

#include "datastore/dm.h"
#include "net/sockets/socket_address.h"
#include "net/stack/stack_start.h"
#include "settings/addresses.h"
#include "settings/ipv6.h"
#include "settings/system.h"

namespace vireo {

namespace {

// Whether one of the two states of a family is on; -1 when one of them cannot be read.
int inUse(Key stack, Key configured) {
    uint32_t is_on = 0, is_configured = 0;
    if (dmGetUint32(stack, &is_on) < 0 || dmGetUint32(configured, &is_configured) < 0) return -1;
    return is_on || is_configured;
}

int ipv6InUse() {
    if (networkKind() == NetworkKind::lite) return 0;
    return inUse(key_ipv6_state, loamKeyTcpConfigTCPIPv6State);
}
int ipv4InUse() {
    return inUse(key_tcp_ip_state, loamKeyTcpConfigTCPIPState);
}

} // namespace

int preferredFamily() {
    const int ipv6 = ipv6InUse(), ipv4 = ipv6 == 0 ? ipv4InUse() : 0;
    return ipv6 > 0 ? family_ipv6 : ipv4 > 0 ? family_ipv4 : 0;
}

uint32_t availableFamilies() {
    return (ipv6InUse() > 0 ? ipv6_available : 0) | (ipv4InUse() > 0 ? ipv4_available : 0);
}

} // namespace vireo
