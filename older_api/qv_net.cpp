#include "older_api/qv_net.h"

#include "datastore/dm.h"
#include "net/sockets/address_text.h"
#include "net/stack/interface.h"
#include "platform/errors.h"
#include "platform/task.h"
#include "settings/system.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace vireo {
namespace {

bool valid(const vireo_resource_t* record) {
    return vireoResourceValidate(record, socket_resource) == 0;
}

// Runs `call` on the record's descriptor and answers 0, or qv_net_failed when it returns -1.
template<class Call>
QvResult with(const vireo_resource_t* record, Call call) {
    if (!valid(record)) return qv_bad_resource;
    return call(record->fd) < 0 ? qv_net_failed : qv_ok;
}

template<class Value>
QvResult set(const vireo_resource_t* record, int level, int option, const Value& value) {
    return with(record, [&](int fd) { return setsockopt(fd, level, option, value); });
}

// The stack gets a copy of the caller's address.
struct AddressCopy {
    sockaddr_storage storage;
    AddressCopy(const sockaddr* address, int length) {
        if (address)
            std::memcpy(static_cast<void*>(&storage), address,
                        size_t(std::clamp(length, 0, longest_socket_address)));
    }
    const sockaddr* operator*() const { return reinterpret_cast<const sockaddr*>(&storage); }
};

void giveAddress(const sockaddr_storage& from, sockaddr* to, int* length) {
    if (!to || !length) return;
    const int count = std::min({*length, int(from.ss_len), longest_socket_address});
    std::memcpy(static_cast<void*>(to), &from, size_t(std::max(count, 0)));
    *length = from.ss_len;
}

QvResult newRecord(int descriptor, vireo_resource_t** record) {
    vireoResourceMalloc(record);
    if (!*record) {
        close(descriptor);
        return qv_net_failed;
    }
    (*record)->kind = socket_resource;
    (*record)->fd = descriptor;
    return qv_ok;
}

QvResult askAddress(vireo_resource_t* record, sockaddr* address, int* length,
                    int (*ask)(int, sockaddr*, int*)) {
    return with(record, [&](int fd) {
        sockaddr_storage found;
        int found_length = sizeof found;
        const int result = ask(fd, reinterpret_cast<sockaddr*>(&found), &found_length);
        if (result == 0) giveAddress(found, address, length);
        return result;
    });
}

// Names without a unit mean the port's.
std::string withUnit(const char* interface_name) {
    std::string name = interface_name;
    if (!name.empty() && name.back() >= '0' && name.back() <= '9') return name;
    uint32_t unit = 0;
    dmGetUint32(key_driver_unit, &unit);
    return name + std::to_string(unit);
}

} // namespace

// ----------------------------------------------------------------------------------------------------- sockets

QvResult qvNetSocket(vireo_resource_t** record, int domain, int type, int protocol) {
    *record = nullptr;
    const int descriptor = socket(domain, type, protocol);
    return descriptor <= 0 ? qv_net_failed : newRecord(descriptor, record);
}

QvResult qvNetBind(vireo_resource_t* record, const sockaddr* address, int length) {
    const AddressCopy copy(address, length);
    return with(record, [&](int fd) { return bind(fd, *copy, length); });
}

QvResult qvNetConnect(vireo_resource_t* record, const sockaddr* address, int length) {
    if (!valid(record)) return qv_bad_resource;
    const AddressCopy copy(address, length);
    if (connect(record->fd, *copy, length) == 0) return qv_ok;
    if (errno == error_address_in_use) return qv_address_in_use;
    return errno == error_in_progress || errno == error_already ? qv_in_progress : qv_net_failed;
}

QvResult qvNetListen(vireo_resource_t* record, int backlog) {
    return with(record, [backlog](int fd) { return listen(fd, backlog == 0 ? print_backlog : backlog); });
}

QvResult qvNetAccept(vireo_resource_t* record, vireo_resource_t** accepted, sockaddr* address, int* length) {
    *accepted = nullptr;
    if (!valid(record)) return qv_bad_resource;
    sockaddr_storage peer;
    int peer_length = sizeof peer;
    const int descriptor = accept(record->fd, reinterpret_cast<sockaddr*>(&peer), &peer_length);
    if (descriptor < 0) return errno == error_again ? qv_in_progress : qv_net_failed;
    giveAddress(peer, address, length);
    return newRecord(descriptor, accepted);
}

QvResult qvNetShutdown(vireo_resource_t* record, int how) {
    return with(record, [how](int fd) { return shutdown(fd, how); });
}

QvResult qvNetClose(vireo_resource_t** record) {
    if (!valid(*record)) return qv_bad_resource;
    const int result = close((*record)->fd);
    vireoResourceFree(*record);
    if (result < 0) return qv_net_failed;
    *record = nullptr;
    return qv_ok;
}

QvResult qvNetGetPeerName(vireo_resource_t* record, sockaddr* address, int* length) {
    return askAddress(record, address, length, getpeername);
}
QvResult qvNetGetSockName(vireo_resource_t* record, sockaddr* address, int* length) {
    return askAddress(record, address, length, getsockname);
}

// -------------------------------------------------------------------------------------------------------- data

QvResult qvNetSend(vireo_resource_t* record, const void* buffer, int length, int flags) {
    if (!valid(record)) return qv_bad_resource;
    const int sent = send(record->fd, buffer, length, flags);
    if (sent >= 0) return QvResult(sent);
    return errno == error_would_block ? qv_no_data_now : qv_net_failed;
}

QvResult qvNetRecv(vireo_resource_t* record, void* buffer, int size, int flags) {
    if (!valid(record)) return qv_bad_resource;
    const int received = recv(record->fd, buffer, size, flags);
    if (received >= 0) return QvResult(received);
    return errno == error_would_block || errno == error_again ? qv_no_data_now : qv_net_failed;
}

QvResult qvNetSendTo(vireo_resource_t* record, const void* buffer, int length, int flags,
                     const sockaddr* address, int address_length) {
    if (!valid(record)) return qv_bad_resource;
    const AddressCopy copy(address, address_length);
    const int sent = sendto(record->fd, buffer, length, flags, address ? *copy : nullptr, address_length);
    return sent < 0 ? qv_net_failed : QvResult(sent);
}

QvResult qvNetRecvFrom(vireo_resource_t* record, void* buffer, int size, int flags, sockaddr* address,
                       int* address_length) {
    if (!valid(record)) return qv_bad_resource;
    sockaddr_storage from;
    int from_length = sizeof from;
    const int received =
        recvfrom(record->fd, buffer, size, flags, reinterpret_cast<sockaddr*>(&from), &from_length);
    if (received < 0) return qv_net_failed;
    giveAddress(from, address, address_length);
    return QvResult(received);
}

QvResult qvNetRecvMsg(vireo_resource_t* record, void* buffer, int size, qvNetMessage_t* message) {
    if (!valid(record)) return qv_bad_resource;
    *message = {};
    uint8_t control[1024];
    iovec piece{buffer, size};
    msghdr header{.msg_name = &message->address,
                  .msg_namelen = sizeof message->address,
                  .msg_iov = &piece,
                  .msg_iovlen = 1,
                  .msg_control = control,
                  .msg_controllen = sizeof control};
    const int received = recvmsg(record->fd, &header, 0);
    if (received < 0) return qv_net_failed;

    uint32_t ipv4;
    if (const void* found =
            controlData(header, ip_option::level, ip_option::receive_destination, sizeof ipv4)) {
        std::memcpy(&ipv4, found, sizeof ipv4);
        const sockaddr_in destination = ipv4Address(ipv4, 0);
        std::memcpy(static_cast<void*>(&message->destination), &destination, sizeof destination);
    }
    in6_pktinfo ipv6;
    if (const void* found =
            controlData(header, ipv6_option::level, ipv6_option::packet_information, sizeof ipv6)) {
        std::memcpy(&ipv6, found, sizeof ipv6);
        sockaddr_in6 destination;
        std::memcpy(destination.sin6_addr, ipv6.ipi6_addr, sizeof destination.sin6_addr);
        std::memcpy(static_cast<void*>(&message->destination), &destination, sizeof destination);
    }
    return QvResult(received);
}

QvResult qvNetZbufSockRecv(vireo_resource_t* record, ZbufId* chain, int flags, int* length) {
    *chain = 0;
    if (!valid(record) || *length < 0) return qv_bad_resource;
    *chain = zbufSockRecv(record->fd, flags, length);
    return *chain == 0 && *length < 0 ? qv_net_failed : qv_ok;
}

// ----------------------------------------------------------------------------------------------------- options

QvResult qvNetSetNonBlocking(vireo_resource_t* record, int on) {
    return with(record, [&on](int fd) { return on == 1 ? ioctl(fd, fio_no_wait, &on) : 0; });
}
QvResult qvNetSetKeepAlive(vireo_resource_t* record, int on) {
    return set(record, socket_option::level, socket_option::keep_alive, on);
}
QvResult qvNetSetLinger(vireo_resource_t* record, const struct linger* value) {
    return set(record, socket_option::level, socket_option::linger, *value);
}
QvResult qvNetSetSendLowWater(vireo_resource_t* record, int bytes) {
    return set(record, socket_option::level, socket_option::send_low_water, bytes);
}
QvResult qvNetSetRecvLowWater(vireo_resource_t* record, int bytes) {
    return set(record, socket_option::level, socket_option::receive_low_water, bytes);
}
QvResult qvNetSetReUseAddr(vireo_resource_t* record, int on) {
    return set(record, socket_option::level, socket_option::reuse_address, on);
}
QvResult qvNetSetSendBuf(vireo_resource_t* record, int size, int count) {
    return set(record, socket_option::level, socket_option::send_buffer, size * count);
}
QvResult qvNetSetRecvBuf(vireo_resource_t* record, int size, int count) {
    return set(record, socket_option::level, socket_option::receive_buffer, size * count);
}

QvResult qvNetIPSetReuseAddr(vireo_resource_t* record, int on) {
    return qvNetSetReUseAddr(record, on);
}
QvResult qvNetIPSetReusePort(vireo_resource_t* record, int on) {
    return set(record, socket_option::level, socket_option::reuse_port, on);
}
QvResult qvNetIPSetBroadcast(vireo_resource_t* record, int on) {
    return set(record, socket_option::level, socket_option::broadcast, on);
}
QvResult qvNetIPSetMulticastJoin(vireo_resource_t* record, uint32_t group, uint32_t interface_address) {
    return set(record, ip_option::level, ip_option::join_group, ip_mreq{group, interface_address});
}
QvResult qvNetIPSetMulticastLeave(vireo_resource_t* record, uint32_t group, uint32_t interface_address) {
    return set(record, ip_option::level, ip_option::leave_group, ip_mreq{group, interface_address});
}
QvResult qvNetIPSetMulticastHopLimit(vireo_resource_t* record, int hops) {
    return set(record, ip_option::level, ip_option::multicast_time_to_live, hops);
}
QvResult qvNetIPSetMulticastLoop(vireo_resource_t* record, int on) {
    return set(record, ip_option::level, ip_option::multicast_loop, on);
}

QvResult qvNetIPSetMulticastIf(vireo_resource_t* record, const char* interface_name) {
    if (!valid(record)) return qv_bad_resource;
    Ipv4Settings settings;
    const bool known =
        ipv4Settings(withUnit(interface_name).c_str(), &settings) && settings.address != any_ipv4;
    if (known && set(record, ip_option::level, ip_option::multicast_interface, settings.address) == qv_ok)
        return qv_ok;
    constexpr int pause = 100; // callers try again at once while the port gets its address
    taskDelay(pause);
    return qv_net_failed;
}

QvResult qvNetIPSetRecvDstAddr(vireo_resource_t* record, int on) {
    return set(record, ip_option::level, ip_option::receive_destination, on);
}
QvResult qvNetIPSetUnicastHopLimit(vireo_resource_t* record, int hops) {
    return set(record, ip_option::level, ip_option::time_to_live, hops);
}
QvResult qvNetIPSetNoDelay(vireo_resource_t* record, int on) {
    return set(record, tcp_option::level, tcp_option::no_delay, on);
}

QvResult qvNetIPv6SetMulticastHopLimit(vireo_resource_t* record, int hops) {
    return set(record, ipv6_option::level, ipv6_option::multicast_hops, hops);
}
QvResult qvNetIPv6SetMulticastLoop(vireo_resource_t* record, int on) {
    return set(record, ipv6_option::level, ipv6_option::multicast_loop, on);
}

QvResult qvNetIPv6SetMulticastIf(vireo_resource_t* record, const char* interface_name) {
    const uint32_t index = interfaceIndex(interface_name);
    if (valid(record) && index == 0) return qv_net_failed;
    return set(record, ipv6_option::level, ipv6_option::multicast_interface, index);
}

static QvResult changeIpv6Group(vireo_resource_t* record, int option, const uint8_t* group,
                                const char* interface_name) {
    ipv6_mreq request{.ipv6mr_interface = interfaceIndex(interface_name)};
    if (valid(record) && request.ipv6mr_interface == 0) return qv_net_failed;
    std::memcpy(request.ipv6mr_multiaddr, group, sizeof request.ipv6mr_multiaddr);
    return set(record, ipv6_option::level, option, request);
}
QvResult qvNetIPv6SetMulticastJoin(vireo_resource_t* record, const uint8_t* group, const char* interface_name) {
    return changeIpv6Group(record, ipv6_option::join_group, group, interface_name);
}
QvResult qvNetIPv6SetMulticastLeave(vireo_resource_t* record, const uint8_t* group,
                                    const char* interface_name) {
    return changeIpv6Group(record, ipv6_option::leave_group, group, interface_name);
}

QvResult qvNetIPv6SetUnicastHopLimit(vireo_resource_t* record, int hops) {
    return set(record, ipv6_option::level, ipv6_option::unicast_hops, hops);
}
QvResult qvNetIPv6SetV6Only(vireo_resource_t* record, int on) {
    return set(record, ipv6_option::level, ipv6_option::only_ipv6, on);
}
QvResult qvNetIPv6SetPktInfo(vireo_resource_t* record, int on) {
    return set(record, ipv6_option::level, ipv6_option::packet_information, on);
}

// ----------------------------------------------------------------------------------------- names and addresses

QvResult qvNetIPGetHostname(char* buffer, int size) {
    return gethostname(buffer, size) == 0 ? qv_ok : qv_failed;
}

QvResult qvNetIPGetHostByName(const char* name, hostent** entry, char* buffer) {
    struct Layout {
        hostent entry;
        char* aliases[1];
        char* addresses[2];
        uint32_t address;
        char name[host_entry_size - sizeof(hostent) - 4 * sizeof(char*)];
    };
    static_assert(sizeof(Layout) <= host_entry_size);
    const uint32_t address = hostGetByName(name);
    auto* made = reinterpret_cast<Layout*>(buffer);
    if (address == no_host || std::strlen(name) >= sizeof made->name) return qv_failed;
    std::strcpy(made->name, name);
    made->address = address;
    made->aliases[0] = nullptr;
    made->addresses[0] = reinterpret_cast<char*>(&made->address);
    made->addresses[1] = nullptr;
    made->entry = {made->name, made->aliases, family_ipv4, sizeof address, made->addresses};
    *entry = &made->entry;
    return qv_ok;
}

static QvResult lookUpResult(int code) {
    const bool good = code == 0 || code == 1 || code == 7 || code >= 12;
    return good ? qv_ok : qv_net_failed;
}
QvResult qvNetIPGetAddrInfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result) {
    return lookUpResult(getaddrinfo(node, service, hints, result));
}
QvResult qvNetIPGetNameInfo(const sockaddr* address, int length, char* host, int host_size, char* service,
                            int service_size, int flags) {
    return lookUpResult(getnameinfo(address, length, host, host_size, service, service_size, flags));
}
void qvNetIPFreeAddrInfo(addrinfo* list) {
    freeaddrinfo(list);
}

uint32_t qvInet_addr(const char* text) {
    return inet_addr(text);
}
int qvInet_aton(const char* text, uint32_t* address) {
    return inet_aton(text, address);
}
char* qvInet_ntoa(uint32_t address) {
    return inet_ntoa(address);
}
void qvInet_ntoa_b(uint32_t address, char* text) {
    inet_ntoa_b(address, text);
}
uint32_t qvInet_network(const char* text) {
    return inet_network(text);
}
uint32_t qvInet_netof(uint32_t address) {
    return inet_netof(address);
}
void qvInet_netof_string(const char* address, char* network) {
    inet_netof_string(address, network);
}
uint32_t qvInet_lnaof(uint32_t address) {
    return inet_lnaof(address);
}
uint32_t qvInet_makeaddr(uint32_t network, uint32_t host) {
    return inet_makeaddr(network, host);
}
void qvInet_makeaddr_b(uint32_t network, uint32_t host, uint32_t* address) {
    *address = inet_makeaddr(network, host);
}

QvResult qvInet_pton(int family, const char* text, void* address) {
    return inet_pton(family, text, address) == 1 ? qv_ok : qv_no_family;
}

const char* qvInet_ntop(int family, const void* address, char* text, int size) {
    constexpr uint8_t mapped[12] = {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF};
    if (family == family_ipv6 && !std::memcmp(address, mapped, sizeof mapped)) {
        return inet_ntop(family_ipv4, static_cast<const uint8_t*>(address) + sizeof mapped, text, size);
    }
    return inet_ntop(family, address, text, size);
}

} // namespace vireo
