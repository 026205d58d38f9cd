#include "older_api/qv_interface.h"

#include "datastore/dm.h"
#include "net/ipconfig/host_access.h"
#include "net/stack/families.h"
#include "net/stack/interface.h"
#include "settings/addresses.h"
#include "settings/ipv6.h"
#include "settings/network_port.h"
#include "settings/system.h"

#include <cstdio>
#include <cstring>

namespace vireo {
namespace {

qvInterfaceInfo_t theInterface() {
    qvInterfaceInfo_t info;
    char name[33] = "";
    uint32_t unit = 0;
    dmGetString(key_driver_name, name, sizeof name);
    dmGetUint32(key_driver_unit, &unit);
    std::snprintf(info.name, sizeof info.name, "%s%01d", name, int(unit % 10));
    info.index = interfaceIndex(info.name);
    dmGetStruct(key_port_factory_address, info.hwAddress, sizeof info.hwAddress);
    dmGetIpAddr(key_ip_address, &info.ipv4Address.address);
    dmGetIpAddr(key_subnet_mask, &info.ipv4Mask.address);
    for (int i = 0; i < most_ipv6_addresses; ++i) {
        qvIPv6AddrInfo_t entry;
        if (dmGetStruct(key_ipv6_addresses, &entry, i) < 0 || entry.state != 1) continue;
        qvInterfaceInfo_t::Ipv6Entry& shown = info.ipv6[info.ipv6Count++];
        std::memcpy(shown.address, entry.address, sizeof shown.address);
        shown.prefixLength = entry.prefixLength;
    }
    return info;
}

template<class Test>
QvResult find(qvInterfaceInfo_t* info, int* found, Test test) {
    const qvInterfaceInfo_t only = theInterface();
    *found = test(only);
    if (!*found) return qv_not_found;
    *info = only;
    return qv_ok;
}

} // namespace

QvResult qvNetIPGetAllInterfaceInfo(qvInterfaceInfo_t* info, int* size, int* count) {
    if (*size < int(sizeof *info)) return qv_net_failed;
    *info = theInterface();
    *size = sizeof *info;
    *count = 1;
    return qv_ok;
}

QvResult qvNetIPFindInterfaceByName(qvInterfaceInfo_t* info, const char* name, int* found) {
    return find(info, found,
                [name](const qvInterfaceInfo_t& only) { return !std::strncmp(only.name, name, 32); });
}
QvResult qvNetIPFindIndexByInterfaceName(qvInterfaceInfo_t* info, const char* name, int* found) {
    return qvNetIPFindInterfaceByName(info, name, found);
}
QvResult qvNetIPFindInterfaceByIndex(qvInterfaceInfo_t* info, uint32_t index, int* found) {
    return find(info, found, [index](const qvInterfaceInfo_t& only) { return only.index == index; });
}
QvResult qvNetIPFindInterfaceByIPAddr(qvInterfaceInfo_t* info, uint32_t address, int* found) {
    return find(info, found,
                [address](const qvInterfaceInfo_t& only) { return only.ipv4Address.address == address; });
}
QvResult qvNetIPFindInterfaceByResource(qvInterfaceInfo_t* info, vireo_resource_t*, int* found) {
    return find(info, found, [](const qvInterfaceInfo_t&) { return true; });
}

QvResult qvNetIPGetPreferredFamily() {
    const int family = preferredFamily();
    return family == 0 ? qv_no_family : QvResult(family);
}

uint32_t qvNetIPGetAvailableFamilies() {
    return availableFamilies();
}

uint32_t loam_tcpClientIpAddress(vireo_resource_t* socket) {
    sockaddr_storage peer;
    int length = sizeof peer;
    auto* address = reinterpret_cast<sockaddr*>(&peer);
    return qvNetGetPeerName(socket, address, &length) == qv_ok ? ipv4Of(address) : 0;
}

int loam_tcpClientInetAddress(vireo_resource_t* socket, char text[46]) {
    sockaddr_storage peer;
    int length = sizeof peer;
    if (qvNetGetPeerName(socket, reinterpret_cast<sockaddr*>(&peer), &length) != qv_ok) return -1;
    const void* address = peer.ss_data + (peer.ss_family == family_ipv4 ? 2 : 6);
    return qvInet_ntop(peer.ss_family, address, text, 46) ? 0 : -1;
}

} // namespace vireo
