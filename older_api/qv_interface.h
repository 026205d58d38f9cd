#pragma once

// The device's one network interface as the data store describes it, and which IP families are in use.

#include "net/stack/families.h"
#include "older_api/qv_net.h"

namespace vireo {

struct qvInterfaceInfo_t {
    struct Ipv4Entry {
        uint8_t length = 10, family = 0;
        uint8_t unused[2] = {};
        uint32_t address = 0;
    };
    struct Ipv6Entry {
        uint8_t address[16];
        uint16_t prefixLength;
    };
    uint32_t index = 0;
    uint32_t flags = 0x8003;
    uint32_t type = 8;
    uint32_t mtu = 1518;
    char name[34] = "";
    uint8_t hwAddress[6] = {};
    uint8_t hwAddressLength = 6;
    uint8_t ipv4Count = 1;
    uint8_t ipv6Count = 0;
    uint8_t unused[1] = {};
    Ipv4Entry ipv4Address, ipv4Mask;
    Ipv6Entry ipv6[7] = {};
    uint8_t unused2[6] = {};
};
static_assert(sizeof(qvInterfaceInfo_t) == 0xD0);

// Fills one record, sets `*size` to its size and `*count` to 1. qv_net_failed when the buffer is smaller.
QvResult qvNetIPGetAllInterfaceInfo(qvInterfaceInfo_t* info, int* size, int* count);

// These compare the one interface with what is looked for. `*found` is 1 and `info` filled, or 0 and the answer
// qv_not_found.
QvResult qvNetIPFindInterfaceByName(qvInterfaceInfo_t* info, const char* name, int* found);
QvResult qvNetIPFindIndexByInterfaceName(qvInterfaceInfo_t* info, const char* name, int* found);
QvResult qvNetIPFindInterfaceByIndex(qvInterfaceInfo_t* info, uint32_t index, int* found);
QvResult qvNetIPFindInterfaceByIPAddr(qvInterfaceInfo_t* info, uint32_t address, int* found);
// This one is always found
QvResult qvNetIPFindInterfaceByResource(qvInterfaceInfo_t* info, vireo_resource_t* record, int* found);

// IPv6 before IPv4; qv_no_family when neither is in use or a setting cannot be read.
QvResult qvNetIPGetPreferredFamily();
uint32_t qvNetIPGetAvailableFamilies(); // `availableFamilies`

// Who is at the other end of a socket. The first answers 0 when it is no IPv4 host, the second 0 or -1.
uint32_t loam_tcpClientIpAddress(vireo_resource_t* socket);
int loam_tcpClientInetAddress(vireo_resource_t* socket, char text[46]);

} // namespace vireo
