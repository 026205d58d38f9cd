#include "net/llc/port.h"
#include "net/sockets/domain.h"
#include "net/stack/interface.h"
#include "net/stack/network_lock.h"
#include "platform/errors.h"

#include <algorithm>
#include <cassert>

namespace vireo {

namespace {

constexpr int buffer_size = 8192, linger_time = 120, tick = 200;

LlcPort& port() {
    return *LlcPort::only();
}

LlcAddress addressOf(const sockaddr_storage* from) {
    sockaddr_llc address;
    std::memcpy(static_cast<void*>(&address), from, sizeof address);
    LlcAddress result{.sap = address.sllc_sap};
    std::copy_n(address.sllc_station, mac_length, result.station.begin());
    return result;
}

void give(const LlcAddress& address, sockaddr_storage* to) {
    const sockaddr_llc made = llcAddress(address.station.data(), address.sap);
    std::memcpy(static_cast<void*>(to), &made, sizeof made);
}

bool isSap(uint8_t sap) {
    return sap != 0 && (sap & 3) == 0;
}

// ------------------------------------------------------------------------------------------------------- datagrams

struct DatagramEndpoint final : LlcEndpoint {
    explicit DatagramEndpoint(DomainSocket* its_socket) : socket(its_socket) {}
    DomainSocket* socket; // null when it is closed
    LlcAddress peer;      // SAP 0: none

    bool isStream() const override { return false; }
    bool isOver() const override { return !socket; }

    void onDatagram(const LlcFrame& frame) override {
        if (!socket || (peer.sap && peer != frame.from)) return;
        sockaddr_storage from;
        give(frame.from, &from);
        Packet* packet = packetFrom(frame.data.data(), int(frame.data.size()));
        if (!packet) return;
        if (sbappendaddr(socket->received, reinterpret_cast<const sockaddr*>(&from), packet)) {
            socket->wakeReaders();
        } else {
            m_freem(packet);
        }
    }

    int send(Packet* data, const sockaddr_storage* to) const {
        std::vector<uint8_t> bytes(size_t(packetLength(data)));
        packetCopyOut(data, 0, bytes.data(), int(bytes.size()));
        m_freem(data);
        if (to && peer.sap) return error_connected;
        if (!to && !peer.sap) return error_not_connected;
        if (to && to->ss_len < sizeof(sockaddr_llc)) return error_invalid;
        LlcAddress from = own;
        std::copy_n(port().station(), mac_length, from.station.begin());
        return port().send({.from = from, .to = to ? addressOf(to) : peer, .data = bytes});
    }
};

// ----------------------------------------------------------------------------------------------------- connections

struct StreamEndpoint final : LlcEndpoint, LlcOwner {
    explicit StreamEndpoint(DomainSocket* its_socket) : socket(its_socket) {}
    DomainSocket* socket; // null when it is closed: the connection may still have to end
    LlcConnection machine{port(), *this};
    bool has_peer = false;
    bool waits_for_accept = false;

    bool isStream() const override { return true; }
    bool isOver() const override { return !socket && !machine.isOpen(); }
    LlcConnection* connection() override { return has_peer ? &machine : nullptr; }
    LlcConnection* onCall() override;

    void pump();
    void endWhenSent();
    void maySend() override {
        pump();
        endWhenSent();
        if (socket) socket->wakeWriters();
    }

    void connected() override {
        ++port().statistics.connections;
        if (!socket) return machine.disconnect();
        soisconnected(socket);
    }
    void received(std::span<const uint8_t> data) override {
        if (!socket) return machine.disconnect();
        Packet* const packet = packetFrom(data.data(), int(data.size()));
        if (!packet) return lostFrames(); // the peer will not send it again
        sbappend(socket->received, packet);
        socket->wakeReaders();
        if (socket->received.space() < port().parameters().longest_data) machine.receiveBusy();
    }
    void disconnected(bool in_order) override {
        ++port().statistics.disconnects;
        if (!socket) return;
        if (waits_for_accept) { // who gives up before he was accepted is gone
            sofree(std::exchange(socket, nullptr));
            return;
        }
        if (socket->state & socket_connecting) {
            socket->fail(error_connection_refused);
        } else if (!in_order) { // what came is not all
            socket->fail(error_connection_reset);
        }
        soisdisconnected(socket);
    }
    void lostFrames() override {
        ++port().statistics.lost_connections;
        if (socket) socket->fail(error_connection_aborted);
        machine.disconnect();
    }
};

StreamEndpoint& streamOf(DomainSocket* socket) {
    return *static_cast<StreamEndpoint*>(socket->control_block);
}

LlcConnection* StreamEndpoint::onCall() {
    DomainSocket* const made = socket ? sonewconn(socket, socket_confirming) : nullptr;
    if (!made) return nullptr;
    StreamEndpoint& endpoint = streamOf(made);
    endpoint.own = own;
    endpoint.has_peer = endpoint.waits_for_accept = true;
    return &endpoint.machine;
}

void StreamEndpoint::pump() {
    while (socket && socket->sending.bytes > 0) {
        const int count = std::min(socket->sending.bytes, machine.sendLength());
        if (count == 0) return;
        std::vector<uint8_t> piece(static_cast<size_t>(count));
        packetCopyOut(socket->sending.records.front().data, 0, piece.data(), count);
        if (machine.send(std::move(piece)) != 0) return;
        sbdrop(socket->sending, count);
    }
}

// The protocol cannot end one direction alone: the connection ends when the peer has everything.
void StreamEndpoint::endWhenSent() {
    const bool ends = socket && socket->ended_writing && machine.isOpen();
    if (ends && socket->sending.bytes == 0 && machine.isIdle()) machine.disconnect();
}

// -------------------------------------------------------------------------------------------------------- controls

bool areSensible(const LlcParameters& p) {
    return p.window >= 1 && p.window <= 127 && p.longest_data >= 1 && p.longest_data <= port().mtu() - 4 &&
           p.acknowledgement_time && p.poll_time && p.reject_time && p.busy_time && p.idle_time &&
           p.longest_queue;
}

int control(const ControlRequest& request) {
    if (!request.argument) return error_invalid;
    if (request.command == llc_switch || request.command == llc_set_strict) {
        int32_t number;
        std::memcpy(&number, request.argument, sizeof number);
        if (request.command == llc_set_strict) return port().strict = number != 0, 0;
        port().enable(number != 0);
        if (number == 0) port().takeNewStation();
        return 0;
    }
    auto& data = *static_cast<LlcRequest*>(request.argument);
    const auto named = [&] {
        return port().name() == std::string(data.name, strnlen(data.name, sizeof data.name));
    };
    constexpr uint8_t everybody[] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
    switch (request.command) {
    case llc_get_address:
    case llc_get_broadcast:
        if (!named()) return error_invalid;
        data.address = llcAddress(request.command == llc_get_address ? port().station() : everybody, 0);
        return 0;
    case llc_get_parameters:
        if (!named()) return error_invalid;
        data.parameters = port().parameters_;
        return 0;
    case llc_set_parameters:
        if (!named() || !areSensible(data.parameters)) return error_invalid;
        port().parameters_ = data.parameters;
        return 0;
    case llc_get_enabled:
        if (!named()) return error_invalid;
        data.number = port().enabled();
        return 0;
    case llc_set_enabled:
        if (!named()) return error_invalid;
        port().enable(data.number != 0);
        return 0;
    case llc_get_statistics:
        if (!named()) return error_invalid;
        data.statistics = port().statistics;
        return 0;
    case llc_clear_statistics:
        if (!named()) return error_invalid;
        port().statistics = {};
        return 0;
    default:
        return error_not_supported;
    }
}

// -------------------------------------------------------------------------------------------------------- requests

int bind(LlcEndpoint& endpoint, const sockaddr_storage* address) {
    if (address->ss_len < offsetof(sockaddr_llc, sllc_sap) + 1) return error_invalid;
    const LlcAddress wanted = addressOf(address);
    if (!isSap(wanted.sap)) return error_invalid;
    if (endpoint.is_bound) return error_access;
    const bool is_ours = std::equal(wanted.station.begin(), wanted.station.end(), port().station());
    if (!is_ours && wanted.station != LlcAddress{}.station) return error_address_not_available;
    if (port().isTaken(wanted, endpoint.isStream())) return error_address_in_use;
    endpoint.own = wanted;
    endpoint.is_bound = true;
    std::copy_n(port().station(), mac_length, endpoint.own.station.begin());
    return 0;
}

int connect(LlcEndpoint& endpoint, const sockaddr_storage* address, LlcAddress* peer) {
    if (address->ss_len < sizeof(sockaddr_llc)) return error_invalid;
    *peer = addressOf(address);
    if (peer->station == LlcAddress{}.station || !isSap(peer->sap)) return error_invalid;
    if (endpoint.is_bound) return 0;
    sockaddr_storage own;
    give({.sap = peer->sap}, &own);
    return bind(endpoint, &own);
}

template<class Endpoint>
int attach(DomainSocket* socket) {
    if (!LlcPort::only()) return error_network_down;
    auto endpoint = std::make_shared<Endpoint>(socket);
    socket->control_block = endpoint.get();
    port().add(endpoint);
    return soreserve(socket, buffer_size, buffer_size);
}

int llc_StreamUsrreq(DomainSocket* socket, int request, Packet* data, sockaddr_storage* address,
                     void* argument) {
    NetworkLock lock;
    if (request == request_attach) {
        socket->linger = {.l_onoff = 1, .l_linger = linger_time};
        return attach<StreamEndpoint>(socket);
    }
    StreamEndpoint& endpoint = streamOf(socket);
    switch (request) {
    case request_bind:
        return bind(endpoint, address);
    case request_listen:
        if (!endpoint.is_bound || endpoint.has_peer) return error_access;
        endpoint.listens = true;
        return 0;
    case request_connect:
        if (endpoint.has_peer || endpoint.listens) return error_connected;
        if (const int error = connect(endpoint, address, &endpoint.machine.peer)) return error;
        endpoint.machine.own = endpoint.own;
        endpoint.has_peer = true;
        soisconnecting(socket);
        endpoint.machine.call();
        return 0;
    case request_accept:
        endpoint.waits_for_accept = false;
        give(endpoint.machine.peer, address);
        ++port().statistics.connections;
        endpoint.machine.accept();
        soisconnected(socket);
        return 0;
    case request_disconnect:
    case request_shutdown:
        endpoint.pump();
        request == request_shutdown ? socantsendmore(socket) : soisdisconnecting(socket);
        endpoint.endWhenSent();
        return 0;
    case request_received:
        if (socket->received.space() >= port().parameters().longest_data) endpoint.machine.receiveReady();
        return 0;
    case request_send:
        sbappend(socket->sending, data);
        endpoint.pump();
        return 0;
    case request_detach:
    case request_abort:
        endpoint.socket = nullptr;
        endpoint.listens = endpoint.waits_for_accept = false;
        endpoint.is_bound = false;
        endpoint.machine.disconnect();
        socket->control_block = nullptr;
        soisdisconnected(socket);
        sbflush(socket->received);
        return 0;
    case request_control:
        return control(*static_cast<const ControlRequest*>(argument));
    case request_socket_address:
        give(endpoint.own, address);
        return 0;
    case request_peer_address:
        if (!endpoint.has_peer) return error_not_connected;
        give(endpoint.machine.peer, address);
        return 0;
    default:
        m_freem(data);
        return error_not_supported;
    }
}

int llc_DgramUsrreq(DomainSocket* socket, int request, Packet* data, sockaddr_storage* address,
                    void* argument) {
    NetworkLock lock;
    if (request == request_attach) return attach<DatagramEndpoint>(socket);
    auto& endpoint = *static_cast<DatagramEndpoint*>(socket->control_block);
    switch (request) {
    case request_bind:
        return bind(endpoint, address);
    case request_connect:
        if (const int error = connect(endpoint, address, &endpoint.peer)) return endpoint.peer = {}, error;
        soisconnected(socket);
        return 0;
    case request_disconnect:
        endpoint.peer = {};
        socket->state &= ~socket_connected;
        return 0;
    case request_shutdown:
        socantsendmore(socket);
        return 0;
    case request_send:
        return endpoint.send(data, address);
    case request_detach:
    case request_abort:
        endpoint.socket = nullptr;
        endpoint.is_bound = false;
        socket->control_block = nullptr;
        soisdisconnected(socket);
        sbflush(socket->received);
        return 0;
    case request_control:
        return control(*static_cast<const ControlRequest*>(argument));
    case request_socket_address:
        give(endpoint.own, address);
        return 0;
    case request_peer_address:
        if (!endpoint.peer.sap) return error_not_connected;
        give(endpoint.peer, address);
        return 0;
    default:
        m_freem(data);
        return error_not_supported;
    }
}

void llc_TimerFast() {
    if (LlcPort::only()) port().onTime(tick);
}

const Domain llcDomain{
    family_llc,
    "LLC",
    {{.fast_timeout = llc_TimerFast},
     {.type = socket_datagram, .flags = Protocol::atomic | Protocol::addressed, .request = llc_DgramUsrreq},
     {.type = socket_stream,
      .flags = Protocol::connection_required | Protocol::wants_received,
      .request = llc_StreamUsrreq}}};

LlcPort* the_port = nullptr;

} // namespace

LlcPort* LlcPort::only() {
    return the_port;
}

uint32_t llcMostTries() {
    return the_port ? the_port->parameters_.most_tries : 0;
}
uint32_t llcBadFrames() {
    return the_port ? the_port->statistics.bad_frames : 0;
}

int llc_Startup() {
    if (the_port) return 0;
    for (const InterfaceRecord& interface : interfaceList()) {
        EndObject* const device = interfaceDevice(interface.name);
        if (!device || interface.type != interface_ethernet) continue;
        auto made = std::make_unique<LlcPort>(device);
        if (!made->bind()) return -1;
        NetworkLock lock;
        the_port = made.release();
        addDomain(&llcDomain);
        sockLibAdd(bsdSockLibInit(), family_llc, family_llc);
        return 0;
    }
    return -1;
}

} // namespace vireo
