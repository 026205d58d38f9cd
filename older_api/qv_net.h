#pragma once

// Sockets as the services use them: each is a resource record (older_api/resource.h), so that a wait handle can
// wait for it together with timers and events. The calls do what those of net/sockets/socket.h do, and answer result
// codes; where a number of bytes is the answer, `qvFailed` tells a code from it.
//
// A record that is no valid socket is answered with qv_bad_resource by every call. Addresses have at most 128
// bytes.

#include "buffers/zbuf.h"
#include "net/sockets/names.h"
#include "net/sockets/socket.h"
#include "older_api/resource.h"

namespace vireo {

inline constexpr QvResult qv_net_failed = 0x80000004, qv_not_found = 0x80000005;
inline constexpr QvResult qv_address_in_use = 0x80000040; // of `qvNetConnect`
inline constexpr QvResult qv_in_progress = 0x80000050; // of `qvNetConnect`; of `qvNetAccept`: nobody is there
inline constexpr QvResult qv_no_data_now = 0x80000056; // of `qvNetRecv` and `qvNetSend`
inline constexpr QvResult qv_no_family = 0x80000000;
constexpr bool qvFailed(QvResult result) {
    return result >> 31;
}

QvResult qvNetSocket(vireo_resource_t** record, int domain, int type, int protocol);
QvResult qvNetBind(vireo_resource_t* record, const sockaddr* address, int length);
QvResult qvNetConnect(vireo_resource_t* record, const sockaddr* address, int length);
QvResult qvNetListen(vireo_resource_t* record, int backlog); // 0: the admission rule of print services
QvResult qvNetAccept(vireo_resource_t* record, vireo_resource_t** accepted, sockaddr* address, int* length);
QvResult qvNetShutdown(vireo_resource_t* record, int how);
// Clears the pointer, but not when closing failed; the record is gone either way
QvResult qvNetClose(vireo_resource_t** record);
QvResult qvNetGetPeerName(vireo_resource_t* record, sockaddr* address, int* length);
QvResult qvNetGetSockName(vireo_resource_t* record, sockaddr* address, int* length);

QvResult qvNetSend(vireo_resource_t* record, const void* buffer, int length, int flags);
QvResult qvNetRecv(vireo_resource_t* record, void* buffer, int size, int flags);
QvResult qvNetSendTo(vireo_resource_t* record, const void* buffer, int length, int flags,
                     const sockaddr* address, int address_length);
QvResult qvNetRecvFrom(vireo_resource_t* record, void* buffer, int size, int flags, sockaddr* address,
                       int* address_length);

// A datagram with its sender and, when the socket was asked to tell, its destination (port 0).
struct qvNetMessage_t {
    sockaddr_storage address, destination;
};
QvResult qvNetRecvMsg(vireo_resource_t* record, void* buffer, int size, qvNetMessage_t* message);

// At most `*length` bytes; `*length` is then what came. Without a chain and with nothing received the other
// side has ended.
QvResult qvNetZbufSockRecv(vireo_resource_t* record, ZbufId* chain, int flags, int* length);

// ----------------------------------------------------------------------------------------------------- options

QvResult qvNetSetNonBlocking(vireo_resource_t* record, int on); // only 1 has an effect
QvResult qvNetSetKeepAlive(vireo_resource_t* record, int on);
QvResult qvNetSetLinger(vireo_resource_t* record, const struct linger* value);
QvResult qvNetSetSendLowWater(vireo_resource_t* record, int bytes);
QvResult qvNetSetRecvLowWater(vireo_resource_t* record, int bytes);
QvResult qvNetSetReUseAddr(vireo_resource_t* record, int on);
QvResult qvNetSetSendBuf(vireo_resource_t* record, int size, int count); // size * count bytes
QvResult qvNetSetRecvBuf(vireo_resource_t* record, int size, int count);

QvResult qvNetIPSetReuseAddr(vireo_resource_t* record, int on);
QvResult qvNetIPSetReusePort(vireo_resource_t* record, int on);
QvResult qvNetIPSetBroadcast(vireo_resource_t* record, int on);
QvResult qvNetIPSetMulticastJoin(vireo_resource_t* record, uint32_t group, uint32_t interface_address);
QvResult qvNetIPSetMulticastLeave(vireo_resource_t* record, uint32_t group, uint32_t interface_address);
QvResult qvNetIPSetMulticastHopLimit(vireo_resource_t* record, int hops);
QvResult qvNetIPSetMulticastLoop(vireo_resource_t* record, int on);
// Without a digit in the name the port's unit follows
QvResult qvNetIPSetMulticastIf(vireo_resource_t* record, const char* interface_name);
QvResult qvNetIPSetRecvDstAddr(vireo_resource_t* record, int on);
QvResult qvNetIPSetUnicastHopLimit(vireo_resource_t* record, int hops);
QvResult qvNetIPSetNoDelay(vireo_resource_t* record, int on);

QvResult qvNetIPv6SetMulticastHopLimit(vireo_resource_t* record, int hops);
QvResult qvNetIPv6SetMulticastLoop(vireo_resource_t* record, int on);
QvResult qvNetIPv6SetMulticastIf(vireo_resource_t* record, const char* interface_name);
QvResult qvNetIPv6SetMulticastJoin(vireo_resource_t* record, const uint8_t* group, const char* interface_name);
QvResult qvNetIPv6SetMulticastLeave(vireo_resource_t* record, const uint8_t* group, const char* interface_name);
QvResult qvNetIPv6SetUnicastHopLimit(vireo_resource_t* record, int hops);
QvResult qvNetIPv6SetV6Only(vireo_resource_t* record, int on);
QvResult qvNetIPv6SetPktInfo(vireo_resource_t* record, int on);

// ----------------------------------------------------------------------------------------- names and addresses

QvResult qvNetIPGetHostname(char* buffer, int size); // 0 or qv_failed
// The entry and all that it points to lie in the caller's buffer of `host_entry_size` bytes.
QvResult qvNetIPGetHostByName(const char* name, hostent** entry, char* buffer);
QvResult qvNetIPGetAddrInfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result);
QvResult qvNetIPGetNameInfo(const sockaddr* address, int length, char* host, int host_size, char* service,
                            int service_size, int flags);
void qvNetIPFreeAddrInfo(addrinfo* list);

uint32_t qvInet_addr(const char* text);
int qvInet_aton(const char* text, uint32_t* address);
char* qvInet_ntoa(uint32_t address);
void qvInet_ntoa_b(uint32_t address, char* text);
uint32_t qvInet_network(const char* text);
uint32_t qvInet_netof(uint32_t address);
void qvInet_netof_string(const char* address, char* network);
uint32_t qvInet_lnaof(uint32_t address);
uint32_t qvInet_makeaddr(uint32_t network, uint32_t host);
void qvInet_makeaddr_b(uint32_t network, uint32_t host, uint32_t* address);
QvResult qvInet_pton(int family, const char* text, void* address); // 0, or 0x80000000
// An IPv4-mapped address as its dotted quad
const char* qvInet_ntop(int family, const void* address, char* text, int size);

} // namespace vireo
