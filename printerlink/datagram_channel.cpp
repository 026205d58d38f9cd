#include "printerlink/datagram_channel.h"

#include <algorithm>
#include <utility>

namespace vireo {

using namespace backplane;

DgramChannel::DgramChannel(LinkContext& link, Kind kind, uint16_t number, uint32_t id, std::string name,
                           uint32_t size)
    : link_(link), kind_(kind), number_(number), id_(id), name_(std::move(name)), size_(size) {}

void DgramChannel::complete(Irp* irp, uint32_t status) {
    irp->status = status;
    link_.issuer.irpCompleted(irp);
}

// --------------------------------------------------------------------------------------------- tasks' requests

Irp* DgramChannel::handleIrp(Irp* irp) {
    switch (irp->code) {
    case IrpCode::read:
    case IrpCode::read_chain:
        reads_.push(irp);
        break;
    case IrpCode::write:
    case IrpCode::write_chain:
        if (kind_ == Kind::trap) return irp; // the packet that goes back is the acknowledgement
        writes_.push(irp);
        break;
    case IrpCode::close:
        closes_.push(irp);
        break;
    case IrpCode::release_buffer:
        link_.transport.datagramPool().bufFree(std::exchange(irp->data, nullptr));
        due_ = true;
        return irp;
    case IrpCode::control:
        return control(irp);
    default:
        return irp;
    }
    due_ = true;
    return nullptr;
}

Irp* DgramChannel::control(Irp* irp) {
    switch (irp->parameter) {
    case hlio_get_write_size:
    case hlio_get_read_size:
    case hlio_get_channel_read_size:
        irp->result = int(size_);
        break;
    case hlio_datagram_words:
        if (auto* words = reinterpret_cast<uint32_t*>(irp->argument))
            words[1] = words[0];
        else
            irp->result = -1;
        break;
    }
    return irp;
}

// ----------------------------------------------------------------------------------------------------- service

void DgramChannel::service() {
    due_ = false;
    while (!writes_.empty() && !credits_.empty())
        sendNext();
    while (!reads_.empty() && !data_.empty())
        if (!readNext()) break;
    while (Irp* irp = closes_.pop())
        close(irp);
}

// A message that is longer than the printer's buffer is cut.
void DgramChannel::sendNext() {
    Irp* irp = writes_.pop();
    if (kind_ == Kind::request) {
        while (BpPacket* late = data_.pop())
            giveBack(late, result_done); // replies that nobody waits for any more
        outstanding_++;
    }
    BpPacket* credit = credits_.pop();
    iioPktHdrType& header = credit->header;
    const uint32_t length = std::min({irp->length, header.buffer_size, size_});
    if (irp->code == IrpCode::write) {
        link_.transport.write(header.address, irp->data, length);
    } else {
        uint32_t sent = 0;
        for (const Packet* part = zbufData(irp->chain); part && sent < length; part = part->next) {
            const uint32_t piece = std::min(uint32_t(part->length), length - sent);
            link_.transport.write(header.address + sent, part->data, piece);
            sent += piece;
        }
    }
    header.length = length;
    link_.transport.transSendPacket(credit);
    complete(irp);
}

bool DgramChannel::readNext() {
    const uint32_t length = std::min(data_.front()->header.length, size_);
    Irp* irp = reads_.front();
    if (irp->code == IrpCode::read) {
        irp->data = link_.transport.datagramPool().bufGet();
        if (!irp->data) {
            shortages_++;
            return false;
        }
        link_.transport.read(irp->data, data_.front()->header.address, length);
    } else {
        Packet* copy = packetCreate(int(length));
        if (!copy) return false;
        link_.transport.read(copy->data, data_.front()->header.address, length);
        copy->length = int(length);
        irp->chain = zbufOfPacket(copy);
        if (!irp->chain) m_freem(copy);
    }
    irp->length = length;
    irp->consumed = 0;
    reads_.pop();
    BpPacket* packet = data_.pop();
    irp->job = packet->header.job;
    giveBack(packet, result_done);
    complete(irp);
    return true;
}

void DgramChannel::close(Irp* irp) {
    auto of_handle = [=](const Irp& each) { return each.handle == irp->handle; };
    while (Irp* write = writes_.take(of_handle))
        complete(write);
    while (Irp* read = reads_.take(of_handle))
        complete(read);
    complete(irp);
}

// ----------------------------------------------------------------------------------------------------- packets

void DgramChannel::ProcessPacket(BpPacket* packet) {
    const iioPktHdrType& header = packet->header;
    const uint16_t action = header.datagramAction();
    const bool credit = header.packet_class == datagram_credit;
    const bool message = !credit && header.code == datagram_filled && action == datagram_request;
    switch (kind_) {
    case Kind::proxy:
        if (message)
            data_.push(packet);
        else
            giveBack(packet, result_done); // a credit stays
        break;
    case Kind::trap:
        if (message)
            data_.push(packet);
        else
            giveBack(packet, result_malformed);
        break;
    case Kind::request:
        if (isReply(header))
            takeReply(packet);
        else if (credit && (header.code == datagram_lent || action == datagram_answer_in_place))
            keepCredit(packet);
        else
            giveBack(packet, result_malformed);
        break;
    }
    service();
}

bool DgramChannel::isReply(const iioPktHdrType& header) const {
    const uint16_t action = header.datagramAction();
    if (header.code != datagram_filled) return false;
    return header.packet_class == datagram_data ? action == datagram_reply
                                                : action == datagram_reply || action == datagram_last_reply;
}

// Only the reply to the last request is wanted: whoever wrote the earlier ones has given them up.
void DgramChannel::takeReply(BpPacket* packet) {
    if (outstanding_ > 0 && --outstanding_ == 0)
        data_.push(packet);
    else
        giveBack(packet, result_done);
}

void DgramChannel::keepCredit(BpPacket* packet) {
    iioPktHdrType& header = packet->header;
    header.code = datagram_filled;
    header.setDatagramAction(datagram_request);
    header.length = 0;
    header.result = result_done;
    credits_.push(packet);
}

void DgramChannel::giveBack(BpPacket* packet, uint8_t result) {
    iioPktHdrType& header = packet->header;
    if (header.packet_class == datagram_credit && result == result_done) return keepCredit(packet);
    const bool trap_read = kind_ == Kind::trap && result == result_done;
    header.setDatagramAction(trap_read ? datagram_reply : datagram_empty);
    header.result = result;
    header.length = 0;
    link_.transport.transSendPacket(packet);
}

void DgramChannel::Reclaim() {
    for (PacketQueue* queue : {&credits_, &data_})
        while (BpPacket* packet = queue->pop()) {
            packet->header.length = 0;
            link_.transport.transSendPacket(packet);
        }
    outstanding_ = 0;
}

std::string DgramChannel::describe() const {
    char line[160];
    std::snprintf(line, sizeof line,
                  "%-14s %3u: %u bytes, %d credits, %d messages, %d reads, %d writes, %d shortages\n",
                  name_.c_str(), number_, size_, credits_.size(), data_.size(), reads_.size(), writes_.size(),
                  shortages_);
    return line;
}

// --------------------------------------------------------------------------------------------------------- map

DgramChannel* DgramMap::addChannel(std::unique_ptr<DgramChannel> channel) {
    if (findChannel(channel->id())) return nullptr;
    channels_.push_back(std::move(channel));
    return channels_.back().get();
}

DgramChannel* DgramMap::findChannel(uint32_t id) const {
    for (auto& channel : channels_)
        if (channel->id() == id) return channel.get();
    return nullptr;
}

DgramChannel* DgramMap::findChannel(const iioPktHdrType& header, uint16_t protocol_level) const {
    const uint16_t action = header.datagramAction();
    const bool trap = header.packet_class == datagram_data &&
                      (action == datagram_request || (action == datagram_reply && protocol_level == 0));
    for (auto& channel : channels_)
        if (channel->number() == header.channel && (channel->kind() == DgramChannel::Kind::proxy ||
                                                    (channel->kind() == DgramChannel::Kind::trap) == trap))
            return channel.get();
    return nullptr;
}

} // namespace vireo
