#include "net/sockets/datagram_socket_lwip.h"

#include <cstring>

#include "lwip/udp.h"

namespace vireo {
namespace {

class UdpSocket final : public DatagramSocket {
public:
    UdpSocket(int family, udp_pcb* pcb) : DatagramSocket(family, socket_datagram, protocol_udp), pcb_(pcb) {
        send_size = 9216;
        receive_size = 41600;
        udp_recv(pcb_, onReceived, this);
        multicastChanged();
    }
    ~UdpSocket() override { close(); }

    int bind(const sockaddr* address, int length) override;
    int connect(const sockaddr* address, int length) override;
    int send(const void* data, int length, int flags, const sockaddr* to, int to_length) override;
    int localAddress(sockaddr_storage* address) override;
    int peerAddress(sockaddr_storage* address) override;
    int shutdown(int how) override;
    void close() override;

private:
    udp_pcb* pcb_; // null after `close`
    ip_pcb* block() override { return reinterpret_cast<ip_pcb*>(pcb_); }
    void multicastChanged() override;
    int bindAnywhere();
    bool connected() const { return pcb_->flags & UDP_FLAGS_CONNECTED; }

    static void onReceived(void* socket, udp_pcb*, pbuf* data, const ip_addr_t* from, uint16_t port) {
        static_cast<UdpSocket*>(socket)->deliver(data, *from, port);
    }
};

int UdpSocket::bindAnywhere() {
    err_t error = ERR_USE;
    for (int tries = 100; tries > 0 && error == ERR_USE; --tries)
        error = udp_bind(pcb_, &pcb_->local_ip, randomPort());
    return -systemError(error);
}

int UdpSocket::bind(const sockaddr* address, int length) {
    ip_addr_t own;
    uint16_t port;
    if (const int error = read(address, length, &own, &port)) return -error;
    if (pcb_->local_port != 0) return -error_invalid;
    if (family == family_ipv6 && ip_addr_isany(&own)) own = only_ipv6 ? *IP6_ADDR_ANY : *IP_ANY_TYPE;
    if (port != 0) return -systemError(udp_bind(pcb_, &own, port));
    pcb_->local_ip = own;
    return bindAnywhere();
}

int UdpSocket::connect(const sockaddr* address, int length) {
    if (address->sa_family == family_unspecified) return udp_disconnect(pcb_), 0;
    ip_addr_t peer;
    uint16_t port;
    if (const int error = read(address, length, &peer, &port)) return -error;
    if (const int error = zt_check_stack_state(*this, address)) return -error;
    if (pcb_->local_port == 0) {
        if (const int error = bindAnywhere()) return error;
    }
    return -systemError(udp_connect(pcb_, &peer, port));
}

int UdpSocket::send(const void* data, int length, int, const sockaddr* to, int to_length) {
    ip_addr_t peer = pcb_->remote_ip;
    uint16_t port = pcb_->remote_port;
    if (to && connected()) return -error_connected;
    if (!to && !connected()) return -error_not_connected;
    if (to) {
        if (const int error = read(to, to_length, &peer, &port)) return -error;
    }
    if (const int error = zt_check_stack_state(*this, to)) return -error;
    if (length > send_size) return -error_message_too_long;
    if (port == 0) return -error_address_not_available;
    const bool to_all =
        IP_IS_V4_VAL(peer) && netif_default && ip4_addr_isbroadcast(ip_2_ip4(&peer), netif_default);
    if (to_all && !(options & socket_option::broadcast)) return -error_access;
    if (pcb_->local_port == 0) {
        if (const int error = bindAnywhere()) return error;
    }
    pbuf* buffer = pbuf_alloc(PBUF_TRANSPORT, uint16_t(length), PBUF_RAM);
    if (!buffer) return -error_no_buffers;
    if (length) std::memcpy(buffer->payload, data, size_t(length));
    const err_t error = udp_sendto(pcb_, buffer, &peer, port);
    pbuf_free(buffer);
    return error == ERR_OK ? length : -systemError(error);
}

int UdpSocket::localAddress(sockaddr_storage* address) {
    if (!pcb_) return -error_invalid;
    *address = write(pcb_->local_ip, pcb_->local_port);
    return 0;
}

int UdpSocket::peerAddress(sockaddr_storage* address) {
    if (!pcb_ || !connected()) return -error_not_connected;
    *address = write(pcb_->remote_ip, pcb_->remote_port);
    return 0;
}

int UdpSocket::shutdown(int how) {
    const int error = zt_check_stack_state(*this, nullptr);
    return error ? -error : Socket::shutdown(how);
}

void UdpSocket::multicastChanged() {
    udp_set_multicast_ttl(pcb_, uint8_t(multicast.time_to_live));
    udp_set_multicast_netif_index(pcb_,
                                  multicast.interface ? netif_get_index(multicast.interface) : NETIF_NO_INDEX);
    const auto flags = udp_flags(pcb_);
    udp_setflags(
        pcb_, uint8_t(multicast.loop ? flags | UDP_FLAGS_MULTICAST_LOOP : flags & ~UDP_FLAGS_MULTICAST_LOOP));
}

void UdpSocket::close() {
    if (!pcb_) return;
    NetworkLock lock;
    DatagramSocket::close();
    udp_remove(std::exchange(pcb_, nullptr));
}

} // namespace

std::shared_ptr<Socket> makeUdpSocket(int family) {
    udp_pcb* pcb = udp_new_ip_type(family == family_ipv4 ? IPADDR_TYPE_V4 : IPADDR_TYPE_ANY);
    return pcb ? std::make_shared<UdpSocket>(family, pcb) : nullptr;
}

} // namespace vireo
