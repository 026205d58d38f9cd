// Raw sockets: packets of any IP protocol. IPv4 ones arrive with their IP header, IPv6 ones without.

#include "net/sockets/datagram_socket_lwip.h"

#include <algorithm>
#include <cstring>

#include "lwip/icmp6.h"
#include "lwip/inet_chksum.h"
#include "lwip/ip4.h"
#include "lwip/ip6.h"

namespace vireo {
namespace {

class RawSocket;
std::vector<RawSocket*> raw_sockets;

class RawSocket final : public DatagramSocket {
public:
    RawSocket(int family, int protocol) : DatagramSocket(family, socket_raw, protocol) {
        send_size = receive_size = 8192;
        block_.ttl = 64;
        raw_sockets.push_back(this);
    }
    ~RawSocket() override { close(); }

    int bind(const sockaddr* address, int length) override {
        return -readAddress(address, length, &block_.local_ip);
    }
    int connect(const sockaddr* address, int length) override {
        connected_ = false;
        const int error = readAddress(address, length, &block_.remote_ip);
        connected_ = error == 0;
        return -error;
    }
    int localAddress(sockaddr_storage* address) override { return *address = write(block_.local_ip, 0), 0; }
    int peerAddress(sockaddr_storage* address) override {
        if (!connected_) return -error_not_connected;
        return *address = write(block_.remote_ip, 0), 0;
    }
    int send(const void* data, int length, int flags, const sockaddr* to, int to_length) override;
    int setOption(int level, int option, const void* value, int length) override;
    void close() override {
        NetworkLock lock;
        DatagramSocket::close();
        std::erase(raw_sockets, this);
    }

    bool wants(int for_family, int for_protocol, const ip_addr_t& from, const ip_addr_t& to) const {
        return family == for_family && (protocol == 0 || protocol == for_protocol) &&
               (ip_addr_isany(&block_.local_ip) || ip_addr_cmp(&block_.local_ip, &to)) &&
               (!connected_ || ip_addr_cmp(&block_.remote_ip, &from));
    }
    using DatagramSocket::deliver;

private:
    ip_pcb block_{};
    bool connected_ = false, header_included_ = false;
    ip_pcb* block() override { return &block_; }
    int readAddress(const sockaddr* address, int length, ip_addr_t* result) {
        uint16_t port;
        return read(address, length, result, &port);
    }
    err_t sendIpv4Packet(pbuf* data, const ip4_addr_t& to);
    err_t sendIpv6Packet(pbuf* data, const ip6_addr_t& to);
};

err_t RawSocket::sendIpv4Packet(pbuf* data, const ip4_addr_t& to) {
    const bool group = ip4_addr_ismulticast(&to);
    netif* interface = group && multicast.interface ? multicast.interface : ip4_route(&to);
    if (!interface) return ERR_RTE;
    if (header_included_) return ip4_output_if(data, nullptr, LWIP_IP_HDRINCL, 0, 0, 0, interface);
    const ip4_addr_t* own =
        ip_addr_isany(&block_.local_ip) ? netif_ip4_addr(interface) : ip_2_ip4(&block_.local_ip);
    const auto hops = uint8_t(group ? multicast.time_to_live : block_.ttl);
    return ip4_output_if(data, own, &to, hops, block_.tos, uint8_t(protocol), interface);
}

err_t RawSocket::sendIpv6Packet(pbuf* data, const ip6_addr_t& to) {
    const bool group = ip6_addr_ismulticast(&to);
    const ip6_addr_t* own = ip_2_ip6(&block_.local_ip);
    netif* interface = group && multicast.interface ? multicast.interface : ip6_route(own, &to);
    if (!interface) return ERR_RTE;
    if (ip6_addr_isany(own)) {
        const ip_addr_t* chosen = ip6_select_source_address(interface, &to);
        if (!chosen) return ERR_RTE;
        own = ip_2_ip6(chosen);
    }
    constexpr int sum_at = 2;
    if (protocol == protocol_icmpv6 && data->len >= sum_at + 2) {
        auto* message = static_cast<uint8_t*>(data->payload);
        storeLittle16(message + sum_at, 0);
        storeLittle16(message + sum_at, ip6_chksum_pseudo(data, IP6_NEXTH_ICMP6, data->tot_len, own, &to));
    }
    const auto hops = uint8_t(group ? multicast.time_to_live : block_.ttl);
    return ip6_output_if(data, own, &to, hops, block_.tos, uint8_t(protocol), interface);
}

int RawSocket::send(const void* data, int length, int, const sockaddr* to, int to_length) {
    ip_addr_t peer = block_.remote_ip;
    if (to && connected_) return -error_connected;
    if (!to && !connected_) return -error_not_connected;
    if (to) {
        if (const int error = readAddress(to, to_length, &peer)) return -error;
    }
    if (const int error = zt_check_stack_state(*this, to)) return -error;
    if (length > send_size) return -error_message_too_long;
    constexpr int ipv4_header = 20;
    if (header_included_ && length < ipv4_header) return -error_invalid;
    pbuf* buffer = pbuf_alloc(header_included_ ? PBUF_LINK : PBUF_IP, uint16_t(length), PBUF_RAM);
    if (!buffer) return -error_no_buffers;
    if (length) std::memcpy(buffer->payload, data, size_t(length));
    const err_t error = IP_IS_V4_VAL(peer) ? sendIpv4Packet(buffer, *ip_2_ip4(&peer))
                                           : sendIpv6Packet(buffer, *ip_2_ip6(&peer));
    pbuf_free(buffer);
    return error == ERR_OK ? length : -systemError(error);
}

int RawSocket::setOption(int level, int option, const void* value, int length) {
    if (family == family_ipv4 && level == ip_option::level && option == ip_option::header_included) {
        int on;
        if (length < int(sizeof on)) return -error_invalid;
        std::memcpy(&on, value, sizeof on);
        header_included_ = on != 0;
        return 0;
    }
    return DatagramSocket::setOption(level, option, value, length);
}

} // namespace

std::shared_ptr<Socket> makeRawSocket(int family, int protocol) {
    return std::make_shared<RawSocket>(family, protocol);
}

bool rawSocketsTake(pbuf* packet, int protocol, int header_length) {
    const bool ipv6 = ip_current_is_v6();
    bool taken = false;
    for (RawSocket* socket : raw_sockets) {
        if (!socket->wants(ipv6 ? family_ipv6 : family_ipv4, protocol, *ip_current_src_addr(),
                           *ip_current_dest_addr()))
            continue;
        const int skipped = ipv6 ? header_length : 0;
        pbuf* copy = pbuf_alloc(PBUF_RAW, uint16_t(packet->tot_len - skipped), PBUF_RAM);
        if (!copy) continue;
        pbuf_copy_partial(packet, copy->payload, copy->tot_len, uint16_t(skipped));
        socket->deliver(copy, *ip_current_src_addr(), 0);
        taken = true;
    }
    return taken;
}

} // namespace vireo
