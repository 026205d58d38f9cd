#include "printerlink/mapped_channels.h"

#include <cstdlib>
#include <cstring>
#include <utility>

namespace vireo {

using namespace backplane;

namespace {

constexpr size_t longest_number = 39;

bool offers(const StreamChannel& channel, std::string_view service) {
    return channel.services.find(";" + std::string(service) + ";") != std::string::npos;
}

} // namespace

// -------------------------------------------------------------------------------------------------- looking up

Irp* LookupChannel::handleIrp(Irp* irp) {
    auto answer_read = [this](Irp* read, uint32_t status) {
        read->status = status;
        link_.issuer.irpCompleted(read);
    };
    switch (irp->code) {
    case IrpCode::read:
        reads_.push(irp);
        return nullptr;
    case IrpCode::write:
        if (Irp* read = reads_.pop()) {
            const std::string_view asked(reinterpret_cast<char*>(irp->data),
                                         strnlen(reinterpret_cast<char*>(irp->data), irp->length));
            std::string answer;
            const uint32_t status = by_ == By::name ? findByName(asked, answer) : findByNumber(asked, answer);
            if (!status) {
                read->data = link_.transport.writeBuffers().get();
                read->length = uint32_t(std::min<size_t>(answer.size() + 1, WriteBuffers::size));
                read->consumed = 0;
                std::memcpy(read->data, answer.c_str(), read->length);
            }
            answer_read(read, status);
        }
        return irp;
    case IrpCode::close:
        while (Irp* read = reads_.pop())
            answer_read(read, 0);
        return irp;
    case IrpCode::release_buffer:
        link_.transport.writeBuffers().free(std::exchange(irp->data, nullptr));
        return irp;
    default:
        return irp;
    }
}

// The last one that offers it wins.
uint32_t LookupChannel::findByName(std::string_view service, std::string& answer) const {
    for (auto& [number, channel] : streams_)
        if (offers(*channel, service)) answer = std::to_string(number);
    return answer.empty() ? error_no_such_service : 0;
}

uint32_t LookupChannel::findByNumber(std::string_view text, std::string& answer) const {
    if (text.size() > longest_number) return error_no_such_channel;
    const unsigned long number = std::strtoul(std::string(text).c_str(), nullptr, 0);
    auto found = number <= last_generic_channel ? streams_.find(uint16_t(number)) : streams_.end();
    if (found == streams_.end()) return error_no_such_channel;
    answer = found->second->services;
    return 0;
}

// --------------------------------------------------------------------------------------------------- borrowing

StreamChannel* BorrowedChannels::bound(int handle) const {
    auto found = streams_.find(channels_[size_t(handle)]);
    return found == streams_.end() ? nullptr : found->second.get();
}

bool BorrowedChannels::isFree(uint16_t channel, int handle) const {
    for (int other = 0; other <= last; other++)
        if (other != handle && channels_[size_t(other)] == channel) return false;
    return streams_.contains(channel);
}

void BorrowedChannels::bindScanner() {
    channels_[scan] = 0;
    for (auto& [number, channel] : streams_)
        if (offers(*channel, "SCAN") && isFree(number, scan)) channels_[scan] = number;
}

Irp* BorrowedChannels::handleIrp(Irp* irp, int handle) {
    uint16_t& channel = channels_[size_t(handle)];
    const bool control = irp->code == IrpCode::control;
    if (irp->code == IrpCode::open) { // the task names its channel only after this
        if (handle == scan) bindScanner();
        return irp;
    }
    if (control && irp->parameter == hlio_bind_channel) {
        if (handle == scan) return irp;
        const bool named = irp->argument >= 1 && irp->argument <= last_generic_channel;
        channel = named && isFree(uint16_t(irp->argument), handle) ? uint16_t(irp->argument) : 0;
        return irp;
    }
    StreamChannel* stream = bound(handle);
    if (control && irp->parameter == hlio_saved_error) {
        irp->status = stream && !stream->startHeld() ? 0 : error_not_bound;
        return irp;
    }
    if (irp->code == IrpCode::close) channel = 0;
    if (irp->code == IrpCode::release_buffer) {
        link_.transport.writeBuffers().free(std::exchange(irp->data, nullptr));
        return irp;
    }
    auto passes_held = [&] {
        switch (irp->code) {
        case IrpCode::read:
        case IrpCode::read_chain:
        case IrpCode::end_of_job:
        case IrpCode::broken_off:
        case IrpCode::close:
            return true;
        default:
            return false;
        }
    };
    if (stream && (!stream->startHeld() || passes_held())) return stream->handleIrp(irp);
    if (irp->code != IrpCode::close) irp->status = error_not_bound;
    return irp;
}

} // namespace vireo
