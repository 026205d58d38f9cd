#include "printerlink/mapped_channels.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vireo {

using namespace backplane;

namespace {

constexpr uint32_t header_size = sizeof(iioPktHdrType);

} // namespace

void PanelChannel::complete(Irp* irp, uint32_t status) {
    irp->status = status;
    link_.issuer.irpCompleted(irp);
}

Irp* PanelChannel::handleIrp(Irp* irp) {
    switch (irp->code) {
    case IrpCode::read:
        if (BpPacket* packet = requests_.pop()) {
            handOver(irp, packet);
            return irp;
        }
        reads_.push(irp);
        return nullptr;
    case IrpCode::write:
        if (handed_over_.empty()) return irp; // nobody asked
        replies_.push(irp);
        due_ = true;
        return nullptr;
    case IrpCode::close:
        while (Irp* read = reads_.pop())
            complete(read);
        return irp;
    case IrpCode::release_buffer:
        link_.transport.writeBuffers().free(std::exchange(irp->data, nullptr));
        return irp;
    default:
        return irp;
    }
}

void PanelChannel::handOver(Irp* irp, BpPacket* packet) {
    const uint32_t data = std::min(packet->header.length, largest_gp_data);
    irp->data = link_.transport.writeBuffers().get();
    std::memcpy(irp->data, &packet->header, header_size);
    std::memcpy(irp->data + header_size, packet->data, data);
    irp->length = header_size + data;
    irp->consumed = 0;
    handed_over_.push(packet);
}

void PanelChannel::takeRequest(BpPacket* packet) {
    Irp* read = reads_.pop();
    if (!read) return requests_.push(packet);
    handOver(read, packet);
    complete(read);
}

void PanelChannel::service() {
    due_ = false;
    while (Irp* irp = replies_.pop())
        reply(irp);
}

// The task may change what the header says, but not where the packet belongs.
void PanelChannel::reply(Irp* irp) {
    BpPacket* packet = irp->length >= header_size ? handed_over_.pop() : nullptr;
    if (!packet) return complete(irp, irp->length < header_size ? error_null_write : 0);
    const iioPktHdrType asked = packet->header;
    const uint32_t data = std::min(irp->length - header_size, largest_gp_data);
    std::memcpy(&packet->header, irp->data, header_size);
    std::memcpy(packet->data, irp->data + header_size, data);
    packet->header.tag = asked.tag;
    packet->header.packet_class = asked.packet_class;
    packet->header.code = asked.code;
    packet->header.address = asked.address;
    packet->header.length = std::min(packet->header.length, data);
    link_.transport.transSendPacket(packet);
    complete(irp);
}

void PanelChannel::returnRequests() {
    for (PacketQueue* queue : {&requests_, &handed_over_})
        while (BpPacket* packet = queue->pop()) {
            packet->header.result = result_unused;
            packet->header.length = 0;
            link_.transport.transSendPacket(packet);
        }
}

} // namespace vireo
