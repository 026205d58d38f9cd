#include "net/sockets/mac_socket.h"

#include "net/drivers/mux.h"
#include "net/sockets/domain.h"
#include "net/stack/interface.h"
#include "platform/errors.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace vireo {
namespace {

constexpr uint8_t snap_sap = 0xAA, unnumbered_information = 0x03;
constexpr int first_ether_type = 1501;
constexpr int ssap_at = 15;
constexpr int largest_packet = 8192;

struct MacBlock {
    DomainSocket* socket;
    sockaddr_mac local, peer; // without type and SAP when not bound, or not connected
    MuxBinding* binding = nullptr;
    int mux_type = 0;
    Packet* held = nullptr; // a frame that the device had no room for
    std::vector<std::array<uint8_t, mac_length>> groups;
    uint32_t received = 0;
};

MacBlock& blockOf(DomainSocket* socket) {
    return *static_cast<MacBlock*>(socket->control_block);
}

bool isMacAddress(const sockaddr_storage* address) {
    return address->ss_len >= sizeof(sockaddr_mac) && address->ss_family == family_mac;
}

// ----------------------------------------------------------------------------------------------- from the wire

bool mac_mux_recv(void* argument, int type, Packet* packet, const LinkHeader& header) {
    auto& block = *static_cast<MacBlock*>(argument);
    NetworkLock lock;
    uint8_t start[22] = {};
    const int length = packetCopyOut(packet, 0, start, sizeof start);
    const int field = loadBig16(start + 12);
    sockaddr_mac from;
    std::memcpy(from.smac_addr, start + header.source_offset, mac_length);
    if (field >= first_ether_type) {
        from.smac_type = swap16(uint16_t(field));
    } else {
        if (length <= ssap_at) return false;
        from.smac_sap = start[ssap_at];
        if (header.data_offset > ethernet_header) from.smac_type = swap16(uint16_t(type));
    }
    const bool connected = block.peer.smac_type || block.peer.smac_sap;
    if (connected && std::memcmp(block.peer.smac_addr, from.smac_addr, mac_length)) return false;
    if (block.local.smac_sap && block.local.smac_sap != from.smac_sap) return false;

    if (field < first_ether_type) { // what is behind the length that the frame names is padding
        const int padding = packetLength(packet) - ethernet_header - field;
        if (padding < 0) return m_freem(packet), true;
        m_adj(packet, -padding);
    }
    ++block.received;
    m_adj(packet, header.data_offset);
    packet = packetKeep(packet);
    if (!packet) return true;
    if (sbappendaddr(block.socket->received, reinterpret_cast<const sockaddr*>(&from), packet)) {
        block.socket->wakeReaders();
    } else {
        m_freem(packet);
    }
    return true;
}

void mac_mux_shutdown(void* argument) {
    NetworkLock lock;
    auto& block = *static_cast<MacBlock*>(argument);
    block.binding = nullptr;
    soisdisconnected(block.socket);
}

void mac_mux_restart(void* argument) {
    NetworkLock lock;
    auto& block = *static_cast<MacBlock*>(argument);
    if (!block.held || muxSend(block.binding, block.held) == end_busy) return;
    block.held = nullptr;
    sowakeup(block.socket);
}

void mac_mux_error(void*, int) {}

// ---------------------------------------------------------------------------------------------------- requests

int attach(DomainSocket* socket) {
    socket->control_block = new MacBlock{.socket = socket};
    return soreserve(socket, largest_packet, largest_packet);
}

int changeGroup(MacBlock& block, const uint8_t* group, bool join) {
    if (!block.binding || !group) return error_invalid;
    std::array<uint8_t, mac_length> address;
    std::copy_n(group, mac_length, address.begin());
    const auto known = std::find(block.groups.begin(), block.groups.end(), address);
    if (join) {
        if (known != block.groups.end()) return error_address_in_use;
        block.groups.push_back(address);
        return muxMCastAddrAdd(block.binding, group);
    }
    if (known == block.groups.end()) return error_address_not_available;
    block.groups.erase(known);
    return muxMCastAddrDel(block.binding, group);
}

int detach(DomainSocket* socket) {
    MacBlock& block = blockOf(socket);
    while (!block.groups.empty())
        changeGroup(block, std::array(block.groups.back()).data(), false);
    if (block.binding) muxUnbind(block.binding, block.mux_type, mac_mux_recv);
    m_freem(block.held);
    soisdisconnected(socket);
    sbflush(socket->received);
    delete &block;
    socket->control_block = nullptr;
    return 0;
}

// Even ones are for single stations, and 0xAA leads to SNAP.
uint8_t freeSap(EndObject* device) {
    for (int sap = 2; sap <= 0xFE; sap += 2) {
        if (sap != snap_sap && !muxTypeInUse(device, sap)) return uint8_t(sap);
    }
    return 0;
}

int bind(MacBlock& block, const sockaddr_storage* address) {
    if (!isMacAddress(address) || address->ss_len != sizeof(sockaddr_mac) || block.binding)
        return error_invalid;
    const std::vector<InterfaceRecord> all = interfaceList();
    const auto port =
        std::find_if(all.begin(), all.end(), [](const auto& each) { return each.type != interface_loopback; });
    EndObject* device = port == all.end() ? nullptr : interfaceDevice(port->name);
    if (!device) return error_network_down;
    if (port->type == interface_token_ring) return error_invalid;

    sockaddr_mac local;
    std::memcpy(static_cast<void*>(&local), address, sizeof local);
    if (!local.smac_type && !local.smac_sap && !(local.smac_sap = freeSap(device)))
        return error_address_not_available;
    const int type = local.smac_type ? swap16(local.smac_type) : local.smac_sap;
    block.binding = muxBind(device->name, device->unit,
                            {.name = "MAC SOCK",
                             .type = type,
                             .receive = mac_mux_recv,
                             .shutdown = mac_mux_shutdown,
                             .restart = mac_mux_restart,
                             .error = mac_mux_error,
                             .argument = &block});
    if (!block.binding) return error_address_in_use;
    block.mux_type = type;
    std::memcpy(local.smac_addr, device->address, mac_length);
    block.local = local;
    return 0;
}

int connect(DomainSocket* socket, const sockaddr_storage* address) {
    if (!isMacAddress(address)) return error_invalid;
    sockaddr_mac peer;
    std::memcpy(static_cast<void*>(&peer), address, sizeof peer);
    if (!peer.smac_type && (peer.smac_sap == 0 || peer.smac_sap == snap_sap)) return error_invalid;
    blockOf(socket).peer = peer;
    soisconnected(socket);
    return 0;
}

// Puts the link header in front. Null when there is no memory.
Packet* frameOf(const MacBlock& block, const sockaddr_mac& to, Packet* data) {
    const int length = packetLength(data);
    uint8_t behind[8]; // what follows the Ethernet header
    int behind_length = 0;
    LinkAddress destination{.type = swap16(to.smac_type)};
    if (to.smac_sap == snap_sap) {
        const uint8_t snap[6] = {snap_sap, snap_sap, unnumbered_information, 0, 0, 0};
        std::memcpy(behind, snap, sizeof snap);
        std::memcpy(behind + sizeof snap, &to.smac_type, sizeof to.smac_type);
        behind_length = 8;
    } else if (to.smac_sap) {
        const uint8_t llc[3] = {to.smac_sap, block.local.smac_sap, unnumbered_information};
        std::memcpy(behind, llc, sizeof llc);
        behind_length = 3;
    }
    if (behind_length) {
        destination.type = uint16_t(length + behind_length);
        data = m_prepend(data, behind_length);
        if (!data) return nullptr;
        packetCopyIn(data, 0, behind, behind_length);
    }
    std::memcpy(destination.address, to.smac_addr, mac_length);
    return muxAddressForm(block.binding, data, block.local.smac_addr, destination);
}

int send(DomainSocket* socket, Packet* data, const sockaddr_storage* address) {
    MacBlock& block = blockOf(socket);
    const bool connected = socket->state & socket_connected;
    sockaddr_mac to = block.peer;
    int error = 0;
    if (address) {
        std::memcpy(static_cast<void*>(&to), address, sizeof to);
        error = !isMacAddress(address) ? error_invalid : connected ? error_connected : 0;
    } else if (!connected) {
        error = error_not_connected;
    }
    const sockaddr_mac& own = block.local;
    const bool fitting = to.smac_sap == 0          ? own.smac_type && own.smac_type == to.smac_type
                         : to.smac_sap == snap_sap ? own.smac_type != 0
                                                   : own.smac_sap != 0;
    if (!error && (!fitting || !block.binding)) error = error_invalid;
    if (!error && block.held) error = error_would_block;
    if (error) return m_freem(data), error;

    Packet* frame = frameOf(block, to, data);
    if (!frame) return error_no_buffers;
    if (packetLength(frame) > largest_frame) return m_freem(frame), error_no_buffers;
    const int result = muxSend(block.binding, frame);
    if (result == end_busy) { // it goes when the device has room
        block.held = frame;
        return 0;
    }
    return result < 0 ? error_io : result;
}

int control(MacBlock& block, const ControlRequest& request) {
    const auto* group = static_cast<const uint8_t*>(request.argument);
    switch (request.command) {
    case mac_get_mtu:
        if (!request.argument) return error_invalid;
        *static_cast<uint32_t*>(request.argument) = ethernet_mtu;
        return 0;
    case mac_join_group:
        return changeGroup(block, group, true);
    case mac_leave_group:
        return changeGroup(block, group, false);
    default:
        return error_not_supported;
    }
}

int give(const sockaddr_mac& address, sockaddr_storage* to) {
    std::memcpy(static_cast<void*>(to), &address, sizeof address);
    return 0;
}

int mac_usrreq(DomainSocket* socket, int request, Packet* data, sockaddr_storage* address, void* argument) {
    NetworkLock lock;
    switch (request) {
    case request_attach:
        return attach(socket);
    case request_detach:
    case request_abort:
        return detach(socket);
    case request_bind:
        return bind(blockOf(socket), address);
    case request_connect:
        return connect(socket, address);
    case request_disconnect:
        if (!(socket->state & socket_connected)) return error_not_connected;
        blockOf(socket).peer = {};
        socket->state &= ~socket_connected;
        return 0;
    case request_shutdown:
        socantsendmore(socket);
        return 0;
    case request_send:
        return send(socket, data, address);
    case request_control:
        return control(blockOf(socket), *static_cast<const ControlRequest*>(argument));
    case request_socket_address:
        return give(blockOf(socket).local, address);
    case request_peer_address:
        return socket->state & socket_connected ? give(blockOf(socket).peer, address) : error_not_connected;
    default:
        return m_freem(data), error_not_supported;
    }
}

const Domain mac_domain{
    family_mac,
    "mac",
    {{.type = socket_datagram, .flags = Protocol::atomic | Protocol::addressed, .request = mac_usrreq}}};

} // namespace

int netmac_init() {
    NetworkLock lock;
    addDomain(&mac_domain);
    sockLibAdd(bsdSockLibInit(), family_mac, family_mac);
    return 0;
}

} // namespace vireo
