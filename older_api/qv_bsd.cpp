#include "older_api/qv_bsd.h"

#include "net/sockets/address_text.h"
#include "platform/errors.h"

#include <algorithm>
#include <initializer_list>

namespace vireo {
namespace {

// Passes a result on, with `errno` one of the kept errors or else `other`.
int normalised(int result, std::initializer_list<int> kept, int other) {
    if (result < 0 && std::find(kept.begin(), kept.end(), errno) == kept.end()) errno = other;
    return result;
}

} // namespace

int qvBSDSocket(int domain, int type, int protocol) {
    if (domain != family_ipv4 && domain != family_ipv6) return fail(error_family_unsupported);
    if (type != socket_stream && type != socket_datagram) return fail(error_invalid);
    return normalised(socket(domain, type, protocol), {error_protocol_unsupported, error_no_memory},
                      error_access);
}

int qvBSDBind(int descriptor, const sockaddr* address, int length) {
    if (!address) return fail(error_invalid);
    return normalised(bind(descriptor, address, length),
                      {error_address_in_use, error_address_not_available, error_bad_descriptor},
                      error_socket_failed);
}

int qvBSDListen(int descriptor, int backlog) {
    return normalised(listen(descriptor, backlog),
                      {error_address_in_use, error_not_supported, error_bad_descriptor}, error_socket_failed);
}

int qvBSDAccept(int descriptor, sockaddr* address, int* length) {
    return address && length ? accept(descriptor, address, length) : fail(error_invalid);
}
int qvBSDConnect(int descriptor, const sockaddr* address, int length) {
    return address ? connect(descriptor, address, length) : fail(error_invalid);
}
int qvBSDGetpeername(int descriptor, sockaddr* address, int* length) {
    return address && length ? getpeername(descriptor, address, length) : fail(error_invalid);
}
int qvBSDGetsockname(int descriptor, sockaddr* address, int* length) {
    return address && length ? getsockname(descriptor, address, length) : fail(error_invalid);
}
int qvBSDSend(int descriptor, const void* buffer, int length, int flags) {
    return buffer ? send(descriptor, buffer, length, flags) : fail(error_invalid);
}
int qvBSDRecv(int descriptor, void* buffer, int size, int flags) {
    return buffer ? recv(descriptor, buffer, size, flags) : fail(error_invalid);
}
int qvBSDSendto(int descriptor, const void* buffer, int length, int flags, const sockaddr* address,
                int address_length) {
    return buffer && address ? sendto(descriptor, buffer, length, flags, address, address_length)
                             : fail(error_invalid);
}
int qvBSDRecvfrom(int descriptor, void* buffer, int size, int flags, sockaddr* address, int* length) {
    return buffer && address && length ? recvfrom(descriptor, buffer, size, flags, address, length)
                                       : fail(error_invalid);
}
int qvBSDRecvfrom_flags(int, void*, int, int*, sockaddr*, int*) {
    return fail(error_invalid);
}

int qvBSDShutdown(int descriptor, int how) {
    if (how < shut_read || how > shut_both) return fail(error_invalid);
    return normalised(shutdown(descriptor, how), {error_bad_descriptor}, error_not_connected);
}
int qvBSDClose(int descriptor) {
    return normalised(close(descriptor), {error_bad_descriptor}, error_interrupted);
}
int qvBSDGetsockopt(int descriptor, int level, int option, void* value, int* length) {
    return getsockopt(descriptor, level, option, value, length);
}
int qvBSDSetsockopt(int descriptor, int level, int option, const void* value, int length) {
    return setsockopt(descriptor, level, option, value, length);
}

int qvBSDGetaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result) {
    return node || service ? getaddrinfo(node, service, hints, result) : fail(error_invalid);
}
void qvBSDFreeaddrinfo(addrinfo* list) {
    freeaddrinfo(list);
}
int qvBSDGetnameinfo(const sockaddr* address, int length, char* host, int host_size, char* service,
                     int service_size, int flags) {
    return getnameinfo(address, length, host, host_size, service, service_size, flags);
}
const char* qvBSDGai_strerror(int code) {
    return gai_strerror(code);
}
const char* qvBSDInet_ntop(int family, const void* address, char* text, int size) {
    return inet_ntop(family, address, text, size);
}
int qvBSDInet_pton(int family, const char* text, void* address) {
    return inet_pton(family, text, address) == 1 ? 1 : -1;
}

} // namespace vireo
