#include "net/appletalk/appletalk.h"
#include "net/stack/network_lock.h"
#include "platform/errors.h"

namespace vireo {

namespace {

constexpr int send_size = longest_atalk_data + 1, receive_size = 15075;
constexpr size_t most_outgoing = 32;

} // namespace

int AtalkPort::request(DomainSocket* socket, int request, Packet* data, sockaddr_storage* address, void*) {
    NetworkLock lock;
    AtalkPort& port = *only();
    sockaddr_atalk there;
    if (address) std::memcpy(static_cast<void*>(&there), address, sizeof there);
    switch (request) {
    case request_attach:
        socket->control_block = &port;
        return soreserve(socket, send_size, receive_size);
    case request_bind:
        if (there.sat_socket != atalk_snmp_socket) return error_invalid;
        if (port.socket_) return error_address_in_use;
        port.socket_ = socket;
        return 0;
    case request_send: {
        AtalkBytes bytes(static_cast<size_t>(packetLength(data)));
        packetCopyOut(data, 0, bytes.data(), static_cast<int>(bytes.size()));
        m_freem(data);
        if (!address || address->ss_len < sizeof there) return error_invalid;
        if (bytes.size() > longest_atalk_data) return error_message_too_long;
        if (!port.enabled_) return error_network_down;
        if (port.outgoing_.size() >= most_outgoing) return error_no_buffers;
        port.outgoing_.push_back(
            {{swap16(there.sat_network), there.sat_node, there.sat_socket}, std::move(bytes)});
        port.wake();
        return 0;
    }
    case request_detach:
    case request_abort:
        if (port.socket_ == socket) port.socket_ = nullptr;
        socket->control_block = nullptr;
        soisdisconnected(socket);
        sbflush(socket->received);
        return 0;
    case request_socket_address: {
        const sockaddr_atalk own{.sat_socket = port.socket_ == socket ? atalk_snmp_socket : uint8_t{0}};
        std::memcpy(static_cast<void*>(address), &own, sizeof own);
        return 0;
    }
    default:
        m_freem(data);
        return error_not_supported;
    }
}

void AtalkPort::addSockets() {
    static const Domain domain{
        family_appletalk,
        "AppleTalk",
        {{.type = socket_datagram, .flags = Protocol::atomic | Protocol::addressed, .request = request}}};
    addDomain(&domain);
    sockLibAdd(bsdSockLibInit(), family_appletalk, family_appletalk);
}

void AtalkPort::deliver(const AtalkDatagram& datagram) {
    const sockaddr_atalk from{.sat_network = swap16(datagram.from.network),
                              .sat_node = datagram.from.node,
                              .sat_socket = datagram.from.socket};
    NetworkLock lock;
    if (!socket_) return;
    Packet* const packet = packetFrom(datagram.data.data(), static_cast<int>(datagram.data.size()));
    if (!packet) return;
    if (sbappendaddr(socket_->received, reinterpret_cast<const sockaddr*>(&from), packet)) {
        socket_->wakeReaders();
    } else {
        m_freem(packet);
    }
}

} // namespace vireo
