#pragma once

// Sockets by descriptor for services written in the POSIX style: the calls of net/sockets/socket.h with their arguments
// checked and their errors brought to a few. -1 with `errno`; error_invalid for a missing address, buffer or
// length.

#include "net/sockets/names.h"
#include "net/sockets/socket.h"

namespace vireo {

inline constexpr int error_socket_failed = 101; // what no other error says

int qvBSDSocket(int domain, int type, int protocol); // IPv4 or IPv6, stream or datagram
int qvBSDBind(int descriptor, const sockaddr* address, int length);
int qvBSDListen(int descriptor, int backlog);
int qvBSDAccept(int descriptor, sockaddr* address, int* length);
int qvBSDConnect(int descriptor, const sockaddr* address, int length);
int qvBSDGetpeername(int descriptor, sockaddr* address, int* length);
int qvBSDGetsockname(int descriptor, sockaddr* address, int* length);
int qvBSDSend(int descriptor, const void* buffer, int length, int flags);
int qvBSDRecv(int descriptor, void* buffer, int size, int flags);
int qvBSDSendto(int descriptor, const void* buffer, int length, int flags, const sockaddr* address,
                int address_length);
int qvBSDRecvfrom(int descriptor, void* buffer, int size, int flags, sockaddr* address, int* length);
// Not supported
int qvBSDRecvfrom_flags(int descriptor, void* buffer, int size, int* flags, sockaddr* address, int* length);
int qvBSDShutdown(int descriptor, int how);
int qvBSDClose(int descriptor);
int qvBSDGetsockopt(int descriptor, int level, int option, void* value, int* length);
int qvBSDSetsockopt(int descriptor, int level, int option, const void* value, int length);

int qvBSDGetaddrinfo(const char* node, const char* service, const addrinfo* hints, addrinfo** result);
void qvBSDFreeaddrinfo(addrinfo* list);
int qvBSDGetnameinfo(const sockaddr* address, int length, char* host, int host_size, char* service,
                     int service_size, int flags);
const char* qvBSDGai_strerror(int code);
const char* qvBSDInet_ntop(int family, const void* address, char* text, int size);
int qvBSDInet_pton(int family, const char* text, void* address); // 1 or -1

} // namespace vireo
