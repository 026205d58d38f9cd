#include "snmp/transport.h"

#include "datastore/log.h"
#include "net/sockets/socket.h"
#include "platform/errors.h"
#include "settings/system.h"

namespace vireo {

int openUdp(int family, int port) {
    const int descriptor = socket(family, socket_datagram, 0);
    if (descriptor < 0) return -1;
    const auto here = ipv4Address(any_ipv4, static_cast<uint16_t>(port));
    sockaddr_in6 here_too;
    here_too.sin6_port = here.sin_port;
    constexpr int send_size = snmp::largest_message, receive_size = 2 * send_size;
    if (family == family_ipv6) setsockopt(descriptor, ipv6_option::level, ipv6_option::only_ipv6, 1);
    setsockopt(descriptor, socket_option::level, socket_option::send_buffer, send_size);
    setsockopt(descriptor, socket_option::level, socket_option::receive_buffer, receive_size);
    const int no_wait = 1;
    ioctl(descriptor, fio_no_wait, &no_wait);
    if ((family == family_ipv6 ? bind(descriptor, &here_too) : bind(descriptor, &here)) == 0) return descriptor;
    const int error = errno;
    close(descriptor);
    errno = error;
    return -1;
}

static int openIpv4(int port) {
    return openUdp(family_ipv4, port);
}
static int openIpv6(int port) {
    return openUdp(family_ipv6, port);
}

constexpr Key ipv4_acknowledgement = 0x08090007, ipv6_acknowledgement = 0x08090036;
const SnmpTransport ipv4_transports[1] = {
    {snmp::udp_ipv4, "IPv4", openIpv4, snmp_port, key_tcp_ip_state, ipv4_acknowledgement}};
const SnmpTransport ipv4_notifications[1] = {{snmp::notify_ipv4, "IPv4 traps", openIpv4, notification_port,
                                              key_tcp_ip_state, ipv4_acknowledgement, false}};
const SnmpTransport ipv6_transports[2] = {
    {snmp::udp_ipv6, "IPv6", openIpv6, snmp_port, key_ipv6_state, ipv6_acknowledgement},
    {snmp::notify_ipv6, "IPv6 traps", openIpv6, notification_port, key_ipv6_state, ipv6_acknowledgement,
     false}};

} // namespace vireo
