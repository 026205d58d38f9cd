#include "net/llc/port.h"

#include "net/stack/network_lock.h"
#include "platform/bytes.h"
#include "platform/errors.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr int restart_for_llc = 3; // of `end_restart_address`
constexpr int length_at = 12;

} // namespace

// ------------------------------------------------------------------------------------------------------- the wire

bool LlcPort::bind() {
    binding_ = muxBind(device_->name, device_->unit,
                       {.name = "LLC 802.3",
                        .type = mux_leftover,
                        .receive = receive,
                        .shutdown =
                            [](void* port) {
                                NetworkLock lock;
                                static_cast<LlcPort*>(port)->binding_ = nullptr;
                            },
                        .restart =
                            [](void* port) {
                                NetworkLock lock;
                                static_cast<LlcPort*>(port)->pump();
                            },
                        .argument = this});
    return binding_ != nullptr;
}

// Ethernet II frames are not ours.
bool LlcPort::receive(void* argument, int, Packet* packet, const LinkHeader& header) {
    auto& port = *static_cast<LlcPort*>(argument);
    NetworkLock lock;
    uint8_t start[ethernet_header];
    if (packetCopyOut(packet, 0, start, sizeof start) < ethernet_header) return false;
    const int length = loadBig16(start + length_at);
    if (length > port.mtu()) return false;
    std::vector<uint8_t> bytes(size_t(std::max(packetLength(packet) - ethernet_header, 0)));
    packetCopyOut(packet, ethernet_header, bytes.data(), int(bytes.size()));
    m_freem(packet);
    if (!port.enabled_) return true;
    auto frame =
        int(bytes.size()) < length ? std::nullopt : LlcFrame::parse(std::span(bytes).first(size_t(length)));
    if (!frame) {
        port.countBadFrame();
        return true;
    }
    std::copy_n(start + header.source_offset, mac_length, frame->from.station.begin());
    std::copy_n(start + header.destination_offset, mac_length, frame->to.station.begin());
    port.count(*frame, false);
    port.take(*frame);
    port.forgetEnded();
    return true;
}

int LlcPort::send(const LlcFrame& frame) {
    if (!binding_ || !enabled_) return error_network_down;
    const std::vector<uint8_t> bytes = frame.bytes();
    if (int(bytes.size()) > mtu()) return error_message_too_long;
    if (queue_.size() >= parameters_.longest_queue) {
        ++statistics.send_failures;
        return error_no_buffers;
    }
    LinkAddress destination{.type = uint16_t(bytes.size())};
    std::copy(frame.to.station.begin(), frame.to.station.end(), destination.address);
    Packet* packet = packetFrom(bytes.data(), int(bytes.size()));
    if (packet) packet = muxAddressForm(binding_, packet, nullptr, destination);
    if (!packet) return error_no_buffers;
    count(frame, true);
    queue_.push_back(packet);
    pump();
    return 0;
}

void LlcPort::pump() {
    while (!queue_.empty()) {
        Packet* const packet = queue_.front();
        const int result = binding_ && enabled_ ? muxSend(binding_, packet) : (m_freem(packet), 0);
        if (result == end_busy) return;
        queue_.pop_front();
        if (result != 0) ++statistics.send_failures;
    }
}

void LlcPort::takeNewStation() {
    for (Packet* packet : queue_)
        m_freem(packet);
    queue_.clear();
    if (binding_) muxIoctl(binding_, end_restart_address, restart_for_llc);
}

void LlcPort::count(const LlcFrame& frame, bool sent) {
    LlcStatistics& s = statistics;
    const bool c = frame.command;
    switch (frame.kind) {
    case llc_xid:
        ++(sent ? c ? s.xid_commands_sent : s.xid_responses_sent
           : c  ? s.xid_commands_received
                : s.xid_responses_received);
        break;
    case llc_test:
        ++(sent ? c ? s.test_commands_sent : s.test_responses_sent
           : c  ? s.test_commands_received
                : s.test_responses_received);
        break;
    case llc_ui:
        ++(sent ? c ? s.ui_commands_sent : s.ui_responses_sent
           : c  ? s.ui_commands_received
                : s.ui_responses_received);
        break;
    case llc_information:
        ++(sent ? c ? s.data_commands_sent : s.data_responses_sent
           : c  ? s.data_commands_received
                : s.data_responses_received);
        break;
    default:
        break;
    }
}

// ----------------------------------------------------------------------------------------------------- who gets what

bool LlcPort::isTaken(const LlcAddress& address, bool stream) const {
    return std::any_of(endpoints_.begin(), endpoints_.end(), [&](const auto& endpoint) {
        return endpoint->isStream() == stream && endpoint->is_bound && endpoint->own.sap == address.sap;
    });
}

bool LlcPort::isActive(uint8_t sap) const {
    return std::any_of(endpoints_.begin(), endpoints_.end(),
                       [sap](const auto& endpoint) { return endpoint->is_bound && endpoint->own.sap == sap; });
}

void LlcPort::answer(uint8_t kind, const LlcFrame& to, std::span<const uint8_t> data) {
    LlcAddress own = to.to;
    std::copy_n(station(), mac_length, own.station.begin());
    send({.from = own, .to = to.from, .command = false, .final = to.final, .kind = kind, .data = data});
}

void LlcPort::take(const LlcFrame& frame) {
    const bool is_unconnected = frame.kind == llc_ui || frame.kind == llc_test;
    if (is_unconnected) return takeUnconnected(frame);
    if (frame.kind == llc_xid) {
        const uint8_t window = frame.data[2] >> 1;
        bool is_known = frame.to.sap == 0 || isActive(frame.to.sap);
        for (const auto& endpoint : endpoints_) {
            LlcConnection* const connection = endpoint->connection();
            if (!connection || connection->peer != frame.from || connection->own.sap != frame.to.sap) continue;
            connection->setWindow(window, frame.isFinal());
            is_known = true;
        }
        const uint8_t about_us[] = {0x81, 3, uint8_t(parameters_.window << 1)};
        if (frame.command && is_known) answer(llc_xid, frame, about_us);
        return;
    }
    takeForConnection(frame);
}

void LlcPort::takeUnconnected(const LlcFrame& frame) {
    if (frame.kind == llc_test) {
        if (frame.command && (frame.to.sap == 0 || isActive(frame.to.sap))) answer(llc_test, frame, frame.data);
        return;
    }
    for (const auto& endpoint : std::vector(endpoints_))
        if (!endpoint->isStream() && endpoint->is_bound && endpoint->own.sap == frame.to.sap)
            return endpoint->onDatagram(frame);
}

void LlcPort::takeForConnection(const LlcFrame& frame) {
    for (const std::shared_ptr<LlcEndpoint>& endpoint : std::vector(endpoints_)) { // it may end meanwhile
        LlcConnection* const connection = endpoint->connection();
        if (!connection || !connection->isOpen() || connection->peer != frame.from ||
            connection->own.sap != frame.to.sap)
            continue;
        connection->onFrame(frame);
        if (connection->sendLength() > 0) endpoint->maySend();
        return;
    }
    if (frame.kind == llc_sabme) return takeCall(frame);
    if (frame.kind == llc_disc || frame.isPoll()) answer(llc_dm, frame);
}

void LlcPort::takeCall(const LlcFrame& frame) {
    for (const std::shared_ptr<LlcEndpoint>& endpoint : std::vector(endpoints_)) {
        if (!endpoint->listens || endpoint->own.sap != frame.to.sap) continue;
        LlcConnection* const connection = endpoint->onCall();
        if (!connection) break;
        connection->own = frame.to;
        std::copy_n(station(), mac_length, connection->own.station.begin());
        connection->peer = frame.from;
        return connection->onCall(frame.final);
    }
    if (!isActive(frame.to.sap)) return;
    ++statistics.refused_connections;
    answer(llc_dm, frame);
}

void LlcPort::onTime(int milliseconds) {
    for (const std::shared_ptr<LlcEndpoint>& endpoint : std::vector(endpoints_))
        if (LlcConnection* const connection = endpoint->connection()) connection->onTime(milliseconds);
    forgetEnded();
}

void LlcPort::forgetEnded() {
    std::erase_if(endpoints_, [](const auto& endpoint) { return endpoint->isOver(); });
}

} // namespace vireo
