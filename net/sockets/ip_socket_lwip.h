#pragma once

// What the sockets of IPv4 and IPv6 have in common. Only *_lwip.cpp files include this.

#include "net/sockets/socket_core.h"
#include "net/stack/ip_control.h"
#include "net/stack/stack_lwip.h"

namespace vireo {

// The socket's own side and the other one as lwIP keeps them. Its fields begin every control block of lwIP.
class IpSocket : public Socket {
public:
    using Socket::Socket;

    int getOption(int level, int option, void* value, int* length) override;
    int setOption(int level, int option, const void* value, int length) override;
    int control(int request, intptr_t argument) override;

protected:
    virtual ip_pcb* block() = 0; // null when there is none any more

    // What a caller's address means for this socket. 0 or an error.
    int read(const sockaddr* address, int length, ip_addr_t* result, uint16_t* port) const;
    int readOwn(const sockaddr* address, int length, ip_addr_t* result, uint16_t* port) const; // for `bind`
    sockaddr_storage write(const ip_addr_t& address, uint16_t port) const;

    bool only_ipv6 = false;

private:
    int timeToLive(int value);
};

// While a family is off, its sockets reach nobody but the card itself: error_family_unsupported. The address
// may be null.
int zt_check_stack_state(Socket& socket, const sockaddr* address);

uint16_t randomPort(); // one that clients use

std::shared_ptr<Socket> makeTcpSocket(int family);
std::shared_ptr<Socket> makeUdpSocket(int family);
std::shared_ptr<Socket> makeRawSocket(int family, int protocol);

int ipControl(
    int request,
    intptr_t argument); // requests that any IP socket takes: 0, a positive answer, or a negative error

} // namespace vireo
