// From tasks to the printer: fills the buffers that the printer lends.

#include "platform/task.h"
#include "printerlink/stream_channel.h"

#include <algorithm>
#include <utility>

namespace vireo {

using namespace backplane;

namespace {

bool isEnd(const Irp& irp) {
    return irp.code == IrpCode::end_of_job || irp.code == IrpCode::broken_off;
}

uint32_t room(const iioPktHdrType& request) {
    return request.length < request.buffer_size ? request.buffer_size - request.length : 0;
}

} // namespace

void StreamChannel::takeReadRequest(BpPacket* packet) {
    Header& request = packet->header;
    if (!link_.transport.contains(request.address, request.buffer_size)) {
        request.length = 0;
        request.result = result_malformed;
        return link_.transport.transSendPacket(packet);
    }
    request.result = result_done;
    request.action = action_none;
    request.data_error = 0;
    if (!room(request)) return link_.transport.transSendPacket(packet);
    read_requests_.push(packet);
    sendPrintData();
}

void StreamChannel::sendPrintData() {
    while (!read_requests_.empty() && !print_data_.empty()) {
        if (!mayGoOn()) return;
        if (beginsWithItsEnd()) {
            confirmFront();
            continue;
        }
        announced_ = true;
        Irp* irp = print_data_.front();
        const JobEvent* job = find(irp->job);
        Header& request = read_requests_.front()->header;
        copyPrintData(*irp, request);
        request.job = current_job_ = irp->job;
        request.kind = job && job->type;

        bool give_back = room(request) == 0;
        if (irp->consumed == irp->length) {
            print_data_.pop();
            give_back |= mark(*irp, request);
        } else {
            irp = nullptr;
        }
        if (give_back) sendFront();
        if (irp) complete(irp); // may queue more
    }
    releaseStarts();
}

// The channel rests between a job's end and the printer's word that it has finished.
bool StreamChannel::mayGoOn() const {
    if (!link_.protocol.waits_for_end || !waits_for_end_) return true;
    if (link_.protocol.level == 0) taskDelay(sysClkRateGet()); // the oldest printers need the time
    return false;
}

// Some printers must not see a job without data: the card confirms it in their place.
bool StreamChannel::beginsWithItsEnd() const {
    return link_.protocol.phantom_end && number_ < first_mapped_channel && !announced_ &&
           isEnd(*print_data_.front());
}

void StreamChannel::confirmFront() {
    Irp* end = print_data_.pop();
    Header header;
    header.channel = number_;
    header.job = end->job;
    link_.transport.sendPhantomSyncEojAck(header);
    complete(end);
}

void StreamChannel::copyPrintData(Irp& irp, Header& request) {
    while (irp.consumed < irp.length && room(request)) {
        const uint8_t* from;
        uint32_t length = std::min({irp.length - irp.consumed, room(request), largest_copy});
        if (irp.code == IrpCode::write_chain) {
            while (irp.at && irp.at_offset >= uint32_t(irp.at->length)) {
                irp.at = irp.at->next;
                irp.at_offset = 0;
            }
            if (!irp.at) { // shorter than it said
                irp.consumed = irp.length;
                return;
            }
            from = irp.at->data + irp.at_offset;
            length = std::min(length, uint32_t(irp.at->length) - irp.at_offset);
            irp.at_offset += length;
        } else {
            from = irp.data + irp.consumed;
        }
        link_.transport.write(request.address + request.length, from, length);
        request.length += length;
        irp.consumed += length;
        noteData();
    }
}

// Says in the request what the printer shall do after the data. True: the request goes back for that.
bool StreamChannel::mark(const Irp& irp, Header& request) {
    const bool old_novell = channelIsNovell(number_) && link_.protocol.level == 0;
    switch (irp.code) {
    case IrpCode::broken_off:
        request.data_error = job_broken_off;
        request.result = result_refused;
        counters_.broken_off++;
        [[fallthrough]];
    case IrpCode::end_of_job:
        request.action = old_novell ? action_flush : action_end_of_job;
        waits_for_end_ = link_.protocol.waits_for_end && !old_novell; // nobody confirms a flush
        announced_ = false;
        return true;
    case IrpCode::flush:
        if (irp.parameter == flush_and_confirm)
            request.action = action_flush_and_confirm;
        else if (irp.parameter == flush_and_accept)
            request.action = action_flush_and_accept;
        else if (irp.parameter == flush_and_print && (channelIsNovell(number_) || link_.protocol.level))
            request.action = action_flush;
        return request.action != action_none || request.length > 0;
    default:
        return false;
    }
}

void StreamChannel::sendFront() {
    ticks_ = 0;
    link_.transport.transSendPacket(read_requests_.pop());
}

void StreamChannel::noteData() {
    const uint64_t now = tick64Get();
    if (last_data_) counters_.longest_idle = std::max(counters_.longest_idle, uint32_t(now - last_data_));
    last_data_ = now;
    active_ = true;
}

bool StreamChannel::holdsPrintData() const {
    return !read_requests_.empty() && read_requests_.front()->header.length > 0;
}

void StreamChannel::readTimer() {
    sendPrintData();
    const bool still_coming = std::exchange(active_, false);
    if (holdsPrintData() && (!still_coming || ++ticks_ >= 2)) sendFront();
}

int StreamChannel::returnReadRequests(int most) {
    int count = 0;
    for (; count < most && !read_requests_.empty(); count++)
        sendFront();
    return count;
}

int StreamChannel::printAtOnce(const char* text, int length) {
    if (!print_data_.empty()) return -1;
    if (!read_requests_.empty() && read_requests_.front()->header.length) sendFront(); // the rest of a job
    if (read_requests_.empty()) return 0;
    Header& request = read_requests_.front()->header;
    const uint32_t fits = std::min({uint32_t(length), room(request), largest_copy});
    link_.transport.write(request.address + request.length, text, fits);
    request.length += fits;
    request.job = 0;
    request.kind = 0;
    sendFront();
    return int(fits);
}

} // namespace vireo
