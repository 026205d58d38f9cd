#include "board/printer/management_channel.h"

#include <algorithm>

namespace printer {

using namespace backplane;

namespace {

constexpr int buffers_lent = 4;

iioPktHdrType datagram(PacketClass packet_class, uint8_t code, uint16_t action, uint32_t address) {
    iioPktHdrType header;
    header.packet_class = packet_class;
    header.code = code;
    header.address = address;
    header.channel = management_channel;
    header.setDatagramAction(action);
    return header;
}

} // namespace

void ManagementChannel::lendBuffers(uint32_t size, uint16_t protocol_level) {
    size_ = size;
    protocol_level_ = protocol_level;
    waiting_.clear();
    traps_sent_ = 0;
    for (int i = 0; i < buffers_lent; i++)
        lend(link_.memory().allocate(size_));
}

void ManagementChannel::lend(uint32_t address) {
    iioPktHdrType credit = datagram(datagram_credit, datagram_lent, datagram_empty, address);
    credit.buffer_size = size_;
    link_.post(credit, [this](const iioPktHdrType& filled) { take(filled); });
}

void ManagementChannel::take(const iioPktHdrType& filled) {
    if (filled.code != datagram_filled || filled.datagramAction() != datagram_request || filled.length == 0)
        return lend(filled.address); // came back unused
    held_ ? waiting_.push_back(filled) : reply(filled);
}

void ManagementChannel::hold(bool held) {
    held_ = held;
    while (!held_ && !waiting_.empty()) {
        reply(waiting_.front());
        waiting_.pop_front();
    }
}

void ManagementChannel::reply(const iioPktHdrType& request) {
    const uint8_t* data = link_.slot().memory(request.address, request.length);
    if (onRequest) onRequest();
    std::string answer =
        objects_.answer({reinterpret_cast<const char*>(data), data ? std::min(request.length, size_) : 0});
    if (protocol_level_ == 0) { // the oldest cards want it in the buffer that the request came in
        const uint32_t length = uint32_t(std::min<size_t>(answer.size(), size_));
        link_.slot().printerWrite(request.address, answer.data(), length);
        iioPktHdrType header = datagram(datagram_credit, datagram_filled, datagram_reply, request.address);
        header.length = length;
        header.buffer_size = size_;
        return link_.post(header, [this](const iioPktHdrType& filled) { take(filled); });
    }
    send(answer, datagram_reply);
    lend(request.address);
}

void ManagementChannel::send(std::string_view text, uint16_t action) {
    const uint32_t length = uint32_t(std::min<size_t>(text.size(), size_)),
                   address = link_.memory().allocate(size_);
    link_.slot().printerWrite(address, text.data(), length);
    iioPktHdrType header = datagram(datagram_data, datagram_filled, action, address);
    header.length = length;
    link_.post(header, [this, address, action](const iioPktHdrType&) {
        link_.memory().free(address, size_);
        if (action == datagram_request) traps_sent_--;
    });
}

// Traps that nobody listens to are lost.
void ManagementChannel::sendTrap(const ObjectId& id) {
    constexpr int most_traps = 4;
    if (!size_ || traps_sent_ >= most_traps) return;
    traps_sent_++;
    send(objects_.trap(id), datagram_request);
}

} // namespace printer
