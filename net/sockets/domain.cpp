#include "net/sockets/domain.h"

#include "net/stack/stack.h"
#include "platform/errors.h"

#include <algorithm>
#include <cassert>
#include <cstring>
#include <utility>

namespace vireo {
namespace {

std::vector<const Domain*> domains;

constexpr int fast_timeout_ms = 200;

void fastTimeouts() {
    for (const Domain* domain : domains) {
        for (const Protocol& protocol : domain->protocols) {
            if (protocol.fast_timeout) protocol.fast_timeout();
        }
    }
}

std::shared_ptr<Socket> makeDomainSocket(int family, int type, int protocol) {
    const auto domain = std::find_if(domains.begin(), domains.end(),
                                     [family](const Domain* known) { return known->family == family; });
    if (domain == domains.end()) return fail(error_family_unsupported, nullptr);
    for (const Protocol& candidate : (*domain)->protocols) {
        if (candidate.type != type ||
            (protocol != 0 && candidate.protocol != 0 && candidate.protocol != protocol))
            continue;
        auto socket = std::make_shared<DomainSocket>(family, candidate);
        errno = attachSocket(socket);
        return errno == 0 ? socket : nullptr;
    }
    return fail(error_protocol_unsupported, nullptr);
}

Packet** endOf(Packet** link) {
    while (*link)
        link = &(*link)->next;
    return link;
}

} // namespace

int addDomain(const Domain* domain) {
    const bool known = std::any_of(domains.begin(), domains.end(),
                                   [domain](const Domain* other) { return other->family == domain->family; });
    if (known) return -1;
    static bool ticking = false;
    const bool ticks = std::any_of(domain->protocols.begin(), domain->protocols.end(),
                                   [](const Protocol& protocol) { return protocol.fast_timeout != nullptr; });
    if (ticks && !std::exchange(ticking, true)) stackEvery(fast_timeout_ms, fastTimeouts);
    domains.push_back(domain);
    return 0;
}

SocketMaker bsdSockLibInit() {
    return makeDomainSocket;
}

// ----------------------------------------------------------------------------------------------------- buffers

int soreserve(DomainSocket* socket, int send_size, int receive_size) {
    socket->sending.limit = socket->send_size = send_size;
    socket->received.limit = socket->receive_size = receive_size;
    return 0;
}

void sbappendrecord(SocketBuffer& buffer, Packet* data) {
    buffer.bytes += packetLength(data);
    buffer.records.push_back({data, {}});
}

void sbappend(SocketBuffer& buffer, Packet* data) {
    if (buffer.records.empty()) return sbappendrecord(buffer, data);
    buffer.bytes += packetLength(data);
    *endOf(&buffer.records.back().data) = data;
}

bool sbappendaddr(SocketBuffer& buffer, const sockaddr* from, Packet* data) {
    const int length = packetLength(data);
    if (length > buffer.space()) return false;
    SocketBuffer::Record record{data, {}};
    std::memcpy(static_cast<void*>(&record.from), from, from->sa_len);
    buffer.bytes += length;
    buffer.records.push_back(record);
    return true;
}

void sbdrop(SocketBuffer& buffer, int length) {
    while (length > 0 && !buffer.records.empty()) {
        Packet*& first = buffer.records.front().data;
        const int cut = std::min(length, packetLength(first));
        m_adj(first, cut);
        buffer.bytes -= cut;
        length -= cut;
        while (first && first->length == 0) {
            Packet* const empty = first;
            first = std::exchange(empty->next, nullptr);
            m_freem(empty);
        }
        if (!first) buffer.records.pop_front();
    }
}

void sbflush(SocketBuffer& buffer) {
    for (const SocketBuffer::Record& record : buffer.records)
        m_freem(record.data);
    buffer.records.clear();
    buffer.bytes = 0;
}

// --------------------------------------------------------------------------------------------- a socket's life

DomainSocket::DomainSocket(int family, const Protocol& protocol)
    : Socket(family, protocol.type, protocol.protocol), protocol_(protocol) {}

DomainSocket::~DomainSocket() {
    sbflush(sending);
    sbflush(received);
}

int DomainSocket::ask(int request, Packet* data, sockaddr_storage* address, void* control) {
    const bool is_attached = control_block != nullptr;
    if (is_attached == (request == request_attach)) return m_freem(data), error_invalid;
    return protocol_.request(this, request, data, address, control);
}

int attachSocket(const std::shared_ptr<DomainSocket>& socket) {
    const int error = socket->ask(request_attach);
    if (error == 0) socket->self_ = socket;
    return error;
}

void sofree(DomainSocket* socket) {
    socket->control_block = nullptr;
    if (DomainSocket* const listener = std::exchange(socket->listener_, nullptr))
        std::erase_if(listener->queue_, [socket](const auto& waiting) { return waiting.get() == socket; });
    const std::shared_ptr<Socket> last = std::move(socket->self_); // may be all that held it
}

void DomainSocket::close() {
    const std::shared_ptr<Socket> self = self_;
    for (const auto& waiting : std::exchange(queue_, {})) {
        waiting->listener_ = nullptr;
        if (waiting->control_block) waiting->ask(request_abort);
    }
    if (!control_block) return;
    if (state & socket_connected && !(state & socket_disconnecting)) ask(request_disconnect);
    if (linger.l_onoff && !non_blocking) {
        const uint64_t end =
            kernel::uptime() + uint64_t(std::max(linger.l_linger, 0)) * kernel::ticks_per_second;
        while (control_block && state & socket_connected && kernel::uptime() < end) {
            waitPoint(SelectType::write).wait(int(end - kernel::uptime()));
        }
    }
    if (control_block) ask(request_detach);
    sofree(this);
}

// ------------------------------------------------------------------------------------------------- connections

DomainSocket* sonewconn(DomainSocket* listener, uint32_t state) {
    const size_t most = size_t(3 * std::max(listener->backlog_, 1) / 2 + 1);
    if (listener->queue_.size() >= most || listener->closed) return nullptr;
    auto socket = std::make_shared<DomainSocket>(listener->family, listener->protocol_);
    socket->options = listener->options;
    socket->linger = listener->linger;
    socket->state = state;
    if (attachSocket(socket) != 0) return nullptr;
    socket->listener_ = listener;
    socket->can_be_accepted_ = state != 0;
    listener->queue_.push_back(socket);
    if (state) listener->wakeReaders();
    return socket.get();
}

void soisconnecting(DomainSocket* socket) {
    socket->state = (socket->state & ~(socket_connected | socket_disconnecting)) | socket_connecting;
}

void soisconnected(DomainSocket* socket) {
    socket->state =
        (socket->state & ~(socket_connecting | socket_disconnecting | socket_confirming)) | socket_connected;
    socket->can_be_accepted_ = true;
    if (socket->listener_) socket->listener_->wakeReaders();
    socket->wake();
}

void soisdisconnecting(DomainSocket* socket) {
    socket->state = (socket->state & ~socket_connecting) | socket_disconnecting;
    socket->ended_reading = socket->ended_writing = true;
    socket->wake();
}

void soisdisconnected(DomainSocket* socket) {
    socket->state &= ~(socket_connecting | socket_connected | socket_disconnecting | socket_confirming);
    socket->ended_reading = socket->ended_writing = true;
    sbflush(socket->sending);
    socket->wake();
}

void socantsendmore(DomainSocket* socket) {
    socket->ended_writing = true;
    socket->wakeWriters();
}

void sowakeup(DomainSocket* socket) {
    socket->wake();
}

int DomainSocket::bind(const sockaddr* address, int length) {
    sockaddr_storage copy;
    std::memcpy(static_cast<void*>(&copy), address, size_t(length));
    copy.ss_len = uint8_t(length);
    return control_block ? -ask(request_bind, nullptr, &copy) : -error_invalid;
}

int DomainSocket::listen(int backlog) {
    backlog_ = std::clamp(backlog, 1, 128);
    return control_block ? -ask(request_listen) : -error_invalid;
}

std::shared_ptr<Socket> DomainSocket::accept() {
    const auto ready = std::find_if(queue_.begin(), queue_.end(),
                                    [](const auto& waiting) { return waiting->can_be_accepted_; });
    if (ready == queue_.end()) return nullptr;
    std::shared_ptr<DomainSocket> socket = *ready;
    queue_.erase(ready);
    socket->listener_ = nullptr;
    sockaddr_storage peer;
    if (const int error = socket->ask(request_accept, nullptr, &peer)) socket->fail(error);
    return socket;
}

bool DomainSocket::connecting() const {
    return state & socket_connecting;
}

int DomainSocket::connect(const sockaddr* address, int length) {
    if (!control_block) return -error_invalid;
    if (state & socket_connected) {
        if (protocol_.flags & Protocol::connection_required) return -error_connected;
        ask(request_disconnect); // a datagram socket may take another peer
    }
    sockaddr_storage copy;
    std::memcpy(static_cast<void*>(&copy), address, size_t(length));
    copy.ss_len = uint8_t(length);
    ended_reading = ended_writing = false;
    lost = 0;
    const int error = ask(request_connect, nullptr, &copy);
    return error ? -error : connecting() ? -error_in_progress : 0;
}

// -------------------------------------------------------------------------------------------------------- data

int DomainSocket::send(const void* data, int length, int, const sockaddr* to, int to_length) {
    if (!control_block) return -error_not_connected;
    if (protocol_.flags & Protocol::connection_required && !(state & socket_connected))
        return -error_not_connected;
    const bool atomic = protocol_.flags & Protocol::atomic;
    if (atomic && length > sending.limit) return -error_message_too_long;
    const int count = atomic ? length : std::min(length, sending.space());
    if (sending.space() < count || (count == 0 && length > 0)) return -error_would_block;

    sockaddr_storage copy;
    if (to) {
        std::memcpy(static_cast<void*>(&copy), to, size_t(to_length));
        copy.ss_len = uint8_t(to_length);
    }
    Packet* packet = packetFrom(data, count);
    if (!packet) return -error_no_buffers;
    const int error = ask(request_send, packet, to ? &copy : nullptr);
    return error ? -error : count;
}

void DomainSocket::took(int length) {
    sbdrop(received, length);
    if (protocol_.flags & Protocol::wants_received && control_block) ask(request_received);
}

void DomainSocket::dropEmptyRecord() { // a datagram without data
    m_freem(received.records.front().data);
    received.records.pop_front();
}

int DomainSocket::receive(void* buffer, int size, int flags, Received* from) {
    if (received.records.empty()) return ended_reading ? endOfData() : -error_would_block;
    const SocketBuffer::Record& record = received.records.front();
    const int length = packetLength(record.data);
    const int count = packetCopyOut(record.data, 0, buffer, size);
    from->from = record.from;
    const bool atomic = protocol_.flags & Protocol::atomic;
    from->truncated = atomic && length > size;
    if (flags & message_peek) return count;
    if (length == 0) dropEmptyRecord();
    took(atomic ? length : count);
    return count;
}

Packet* DomainSocket::receivePacket(int* length, int flags) {
    if (received.records.empty() || flags & message_peek) {
        *length = received.records.empty() ? (ended_reading ? endOfData() : -error_would_block)
                                           : -error_not_supported;
        return nullptr;
    }
    Packet* const record = received.records.front().data;
    const int whole = packetLength(record);
    const int count = std::min(*length, whole);
    if (whole == 0) {
        dropEmptyRecord();
        took(0);
        return *length = 0, nullptr;
    }
    Packet* packet = m_copym(record, 0, count);
    if (!packet) return *length = -error_no_buffers, nullptr;
    took(protocol_.flags & Protocol::atomic ? whole : count);
    *length = count;
    return packet;
}

bool DomainSocket::readable() {
    const bool waiting =
        std::any_of(queue_.begin(), queue_.end(), [](const auto& socket) { return socket->can_be_accepted_; });
    return waiting || !received.records.empty() || ended_reading;
}

bool DomainSocket::writable() {
    if (connecting()) return false;
    return ended_writing || sending.space() >= std::min(send_low_water, sending.limit);
}

int DomainSocket::bytesWaiting() {
    const bool atomic = protocol_.flags & Protocol::atomic;
    return atomic && !received.records.empty() ? packetLength(received.records.front().data) : received.bytes;
}

int DomainSocket::shutdown(int how) {
    if (how != shut_read && control_block) {
        if (const int error = ask(request_shutdown)) return -error;
    }
    if (how != shut_write) {
        ended_reading = true;
        wakeReaders();
    }
    return 0;
}

int DomainSocket::localAddress(sockaddr_storage* address) {
    return control_block ? -ask(request_socket_address, nullptr, address) : -error_invalid;
}
int DomainSocket::peerAddress(sockaddr_storage* address) {
    return control_block ? -ask(request_peer_address, nullptr, address) : -error_not_connected;
}

int DomainSocket::getOption(int level, int option, void* value, int* length) {
    if (level == socket_option::level || !protocol_.options)
        return Socket::getOption(level, option, value, length);
    OptionRequest request{false, level, option, value, *length};
    const int error = control_block ? protocol_.options(this, &request) : error_invalid;
    *length = request.length;
    return -error;
}

int DomainSocket::setOption(int level, int option, const void* value, int length) {
    if (level != socket_option::level && protocol_.options) {
        OptionRequest request{true, level, option, const_cast<void*>(value), length};
        return control_block ? -protocol_.options(this, &request) : -error_invalid;
    }
    const int result = Socket::setOption(level, option, value, length);
    sending.limit = send_size;
    received.limit = receive_size;
    return result;
}

int DomainSocket::control(int command, intptr_t argument) {
    ControlRequest request{command, reinterpret_cast<void*>(argument)};
    return control_block ? -ask(request_control, nullptr, nullptr, &request) : -error_invalid;
}

} // namespace vireo
