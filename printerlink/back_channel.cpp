// From the printer to tasks: gives what the printer sends to the job that reads.

#include "printerlink/checksum_lines.h"
#include "printerlink/stream_channel.h"

#include <algorithm>
#include <utility>

namespace vireo {

using namespace backplane;

namespace {

uint32_t errorFor(uint8_t job_status) {
    switch (job_status) {
    case job_finished:
        return error_job_finished;
    case job_flushed:
        return error_job_flushed;
    case job_accepted:
        return error_job_accepted;
    default:
        return 0;
    }
}

uint32_t left(const BpPacket& packet) {
    return packet.header.length - packet.consumed;
}

// Room behind what the last buffer of a chain shows.
uint32_t roomAfter(const Packet& last) {
    return uint32_t(last.cluster->memory + last.cluster->size - last.data - last.length);
}

Packet* lastOf(Packet* chain) {
    while (chain && chain->next)
        chain = chain->next;
    return chain;
}

} // namespace

// The printer may leave the job out, and means the oldest one. A mapped stream that closes names the printer's
// own number for it.
JobEvent* StreamChannel::jobOf(const Header& request) {
    const bool mapped = number_ >= first_mapped_channel && number_ <= last_mapped_channel;
    if (request.action == job_closing && mapped) {
        if (JobEvent* current = find(current_job_)) return current;
    } else if (request.job) {
        return find(request.job);
    }
    return jobs_.empty() ? nullptr : &jobs_.front();
}

void StreamChannel::takeWriteRequest(BpPacket* packet) {
    packet->consumed = 0;
    if (packet->header.length && !link_.transport.contains(packet->header.address, packet->header.length))
        return answer(packet, data_discarded);
    const uint8_t status = packet->header.action;
    JobEvent* job = jobOf(packet->header);
    if (status == job_finished) {
        counters_.finished++;
        if (job) job->finished = true;
        waits_for_end_ = false;
    }
    if (status == job_accepted && holds_starts_) {
        holds_starts_ = false;
        releaseStarts();
    }
    if (!job || job->closed) {
        discard(packet);
        if (job && job->finished) {
            discardFor(*job);
            remove(*job);
        }
    } else {
        write_requests_.push(packet);
        deliver();
    }
    if (status == job_finished) sendPrintData(); // the next job waited for this
}

void StreamChannel::deliver() {
    for (;;) {
        BpPacket* packet = write_requests_.find([this](const BpPacket& each) {
            JobEvent* job = jobOf(each.header);
            return !job || !job->reads.empty();
        });
        if (!packet) return;
        JobEvent* job = jobOf(packet->header);
        if (job) {
            deliver(packet, *job);
        } else {
            write_requests_.remove(packet);
            discard(packet);
        }
    }
}

// A read gets data or a status, never both: data that comes together with a status is read first.
void StreamChannel::deliver(BpPacket* packet, JobEvent& job) {
    Irp* irp = job.reads.front();
    const uint8_t status = packet->header.action;
    const bool had_data = left(*packet) > 0 || irp->collected;
    const bool full = irp->code == IrpCode::read_chain ? readChain(*irp, *packet) : readPlain(*irp, *packet);
    const bool used_up = left(*packet) == 0;
    irp->job = packet->header.job;
    if (used_up && !(had_data && status)) {
        write_requests_.remove(packet);
        answer(packet, 0);
    }
    if (!full && used_up && had_data && !status) return; // more may follow
    job.reads.pop();
    completeRead(irp, had_data ? 0 : errorFor(status));
}

bool StreamChannel::readPlain(Irp& irp, BpPacket& packet) {
    const uint32_t length = std::min<uint32_t>(left(packet), WriteBuffers::size);
    irp.data = link_.transport.writeBuffers().get();
    irp.length = length;
    irp.consumed = 0;
    link_.transport.read(irp.data, packet.header.address + packet.consumed, length);
    packet.consumed += length;
    return true;
}

// Fills a chain, which grows by one buffer whenever it is full. True: it is complete. While small pieces are
// collected, it stays open for the next ones until it holds the channel's read size.
bool StreamChannel::readChain(Irp& irp, BpPacket& packet) {
    const bool small = coalescing_ && packet.header.length && packet.header.length < coalesce_size_;
    const uint32_t most = coalescing_ ? read_size_ : largest_copy;
    Packet* last = lastOf(irp.collected);
    while (left(packet) && irp.length < most) {
        if (!last || !roomAfter(*last)) {
            Packet* more = link_.transport.writeBuffers().getPacket(0);
            if (!more) break;
            (last ? last->next : irp.collected) = more;
            last = more;
        }
        const uint32_t length = std::min({left(packet), roomAfter(*last), most - irp.length});
        link_.transport.read(last->data + last->length, packet.header.address + packet.consumed, length);
        last->length += int(length);
        irp.length += length;
        packet.consumed += length;
    }
    return !small || irp.length >= most;
}

void StreamChannel::completeRead(Irp* irp, uint32_t status) {
    if (irp->code == IrpCode::read_chain) {
        Packet* collected = std::exchange(irp->collected, nullptr);
        irp->chain = collected ? zbufOfPacket(collected) : zbufCreate();
        if (!irp->chain) m_freem(collected);
    }
    complete(irp, status);
}

bool StreamChannel::holdsAnswers() const {
    return std::any_of(jobs_.begin(), jobs_.end(),
                       [](const JobEvent& job) { return !job.reads.empty() && job.reads.front()->collected; });
}

void StreamChannel::writeTimer() {
    for (JobEvent& job : jobs_)
        if (!job.reads.empty() && job.reads.front()->collected) return completeRead(job.reads.pop());
}

// ----------------------------------------------------------------------------------------------------- answers

void StreamChannel::answer(BpPacket* packet, uint8_t data_error) {
    Header& header = packet->header;
    if (data_error) header.length = 0;
    header.result = result_done;
    header.kind = 0;
    header.action = 0;
    header.data_error = data_error;
    link_.transport.transSendPacket(packet);
}

void StreamChannel::discard(BpPacket* packet) {
    if (link_.parse_checksums) {
        char piece[256];
        for (uint32_t length; (length = std::min<uint32_t>(left(*packet), sizeof piece));
             packet->consumed += length) {
            link_.transport.read(piece, packet->header.address + packet->consumed, length);
            bpParseBackchannelForCrc(piece, int(length), number_, 0, nullptr);
        }
    }
    answer(packet, data_discarded);
}

void StreamChannel::discardFor(const JobEvent& job) {
    while (BpPacket* packet =
               write_requests_.take([&](const BpPacket& each) { return jobOf(each.header) == &job; }))
        discard(packet);
}

int StreamChannel::returnWriteRequests(int most) {
    int count = 0;
    for (; count < most && !write_requests_.empty(); count++)
        answer(write_requests_.pop(), data_discarded);
    return count;
}

} // namespace vireo
