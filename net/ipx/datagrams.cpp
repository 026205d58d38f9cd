// The family's sockets, and its datagrams.

#include "net/ipx/ipx.h"
#include "net/ipx/ncp.h"
#include "net/ipx/spx.h"
#include "net/sockets/domain.h"
#include "platform/errors.h"

#include <algorithm>
#include <cstring>

namespace vireo {

namespace {

constexpr int send_buffer = 9216, receive_buffer = 41600;

struct DatagramBlock {
    DomainSocket* socket;
    uint16_t port = 0; // in host order; 0: not bound
    uint8_t packet_type = ipx_exchange;
    sockaddr_nw peer; // when connected
};
std::vector<DatagramBlock*> blocks;

DatagramBlock& blockOf(DomainSocket* socket) {
    return *static_cast<DatagramBlock*>(socket->control_block);
}

bool isTaken(uint16_t port) {
    return std::any_of(blocks.begin(), blocks.end(),
                       [port](const DatagramBlock* each) { return each->port == port; }) ||
           spxIsBound(port);
}

int bind(DatagramBlock& block, const sockaddr_storage* address) {
    sockaddr_nw wanted;
    if (block.port || !ipxReadAddress(address, &wanted)) return error_invalid;
    return ipxBind(wanted, &block.port);
}

int send(DatagramBlock& block, Packet* data, const sockaddr_storage* address) {
    sockaddr_nw to = block.peer;
    const bool is_connected = block.socket->state & socket_connected;
    int error = !address && !is_connected ? error_not_connected : address && is_connected ? error_connected : 0;
    if (address && !error && !ipxReadAddress(address, &to)) error = error_invalid;
    if (!error && !block.port) error = ipxBind({}, &block.port);
    if (error) return m_freem(data), error;
    IpxHeader header{.type = block.packet_type};
    header.from.socket = swap16(block.port);
    return ipxOutput(data, header, to);
}

int request(DomainSocket* socket, int request, Packet* data, sockaddr_storage* address, void* argument) {
    if (request == request_attach) {
        blocks.push_back(new DatagramBlock{.socket = socket});
        socket->control_block = blocks.back();
        return soreserve(socket, send_buffer, receive_buffer);
    }
    DatagramBlock& block = blockOf(socket);
    switch (request) {
    case request_detach:
    case request_abort:
        std::erase(blocks, &block);
        soisdisconnected(socket);
        delete &block;
        socket->control_block = nullptr;
        return 0;
    case request_bind:
        return bind(block, address);
    case request_connect:
        if (!ipxReadAddress(address, &block.peer)) return error_invalid;
        soisconnected(socket);
        return 0;
    case request_disconnect:
        if (!(socket->state & socket_connected)) return error_not_connected;
        socket->state &= ~socket_connected;
        return 0;
    case request_shutdown:
        socantsendmore(socket);
        return 0;
    case request_send:
        return send(block, data, address);
    case request_control:
        return ipxControl(*static_cast<ControlRequest*>(argument));
    case request_socket_address:
        return ipxGiveAddress(ipxOwnAddress(block.port), address);
    case request_peer_address:
        return socket->state & socket_connected ? ipxGiveAddress(block.peer, address) : error_not_connected;
    default:
        return m_freem(data), error_not_supported;
    }
}

int option(DomainSocket* socket, OptionRequest* request) {
    DatagramBlock& block = blockOf(socket);
    int value = block.packet_type;
    if (request->level != ipx_option_level || request->option != ipx_option_packet_type ||
        request->length < int(sizeof value))
        return error_invalid;
    if (request->set) {
        std::memcpy(&value, request->value, sizeof value);
        block.packet_type = uint8_t(value);
        return 0;
    }
    std::memcpy(request->value, &value, request->length = sizeof value);
    return 0;
}

const Domain ipx_domain{family_ipx,
                        "ipx",
                        {{.type = socket_datagram,
                          .flags = Protocol::atomic | Protocol::addressed,
                          .request = request,
                          .options = option},
                         spx_protocol,
                         ncp_protocol}};

} // namespace

int ipxDomainInit() {
    addDomain(&ipx_domain);
    return sockLibAdd(bsdSockLibInit(), family_ipx, family_ipx);
}

bool ipxReadAddress(const sockaddr_storage* address, sockaddr_nw* to) {
    if (address->ss_len != sizeof *to || address->ss_family != family_ipx) return false;
    std::memcpy(static_cast<void*>(to), address, sizeof *to);
    return true;
}

int ipxGiveAddress(const sockaddr_nw& address, sockaddr_storage* to) {
    std::memcpy(static_cast<void*>(to), &address, sizeof address);
    return 0;
}

sockaddr_nw ipxOwnAddress(uint16_t port) {
    sockaddr_nw own{.snw_socket = swap16(port)};
    for (uint8_t type = 1; type <= ipx_frame_types && !own.snw_network; ++type) {
        own.snw_network = ipxIsOn(type) ? ipxNetwork(type) : 0;
        own.snw_frame_type = type;
    }
    std::copy_n(ipxNode(), sizeof own.snw_node, own.snw_node);
    return own;
}

// Without a socket's number one is chosen that no service of this family has.
int ipxBind(const sockaddr_nw& wanted, uint16_t* port) {
    constexpr uint8_t any[6] = {};
    if (std::memcmp(wanted.snw_node, any, sizeof any) && std::memcmp(wanted.snw_node, ipxNode(), sizeof any))
        return error_address_not_available;
    uint16_t chosen = swap16(wanted.snw_socket);
    if (chosen) {
        if ((chosen >= first_ncp_socket && chosen < last_ncp_socket) || isTaken(chosen))
            return error_address_in_use;
        *port = chosen;
        return 0;
    }
    constexpr uint16_t first = 0x4000, last = 0x5000;
    constexpr uint16_t fixed[] = {0x4000, 0x400C, 0x401C, 0x402C, 0x4800, 0x4801};
    static uint16_t next = first;
    for (int tries = last - first; tries > 0; --tries) {
        next = next >= last ? first : uint16_t(next + 1);
        const bool is_reserved = (next >= first_ncp_socket && next <= last_ncp_socket) ||
                                 std::find(std::begin(fixed), std::end(fixed), next) != std::end(fixed);
        if (is_reserved || isTaken(next)) continue;
        *port = next;
        return 0;
    }
    return error_address_not_available;
}

void ipxDeliver(const IpxHeader& header, Packet* data, uint8_t frame_type) {
    const uint16_t port = swap16(header.to.socket);
    const auto found = std::find_if(blocks.begin(), blocks.end(),
                                    [port](const DatagramBlock* each) { return each->port == port; });
    const sockaddr_nw from = ipxAddress(header.from, frame_type);
    if (found == blocks.end() ||
        !sbappendaddr((*found)->socket->received, reinterpret_cast<const sockaddr*>(&from), data))
        return m_freem(data);
    (*found)->socket->wakeReaders();
}

} // namespace vireo
