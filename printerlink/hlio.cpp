#include "printerlink/hlio.h"

#include "datastore/log/log.h"
#include "platform/errors.h"
#include "printerlink/hlio_handle.h"
#include "printerlink/log_codes.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace vireo {

using State = HlioHandleInfo::State;

namespace {

constexpr int most_free_irps = 1000;

int refuse(int error, const char* what, const char* channel) {
    logError(log_device, "%s on printer channel %s: 0x%x", what, channel, error);
    errno = error;
    return -1;
}

bool isWrite(IrpCode code) {
    return code == IrpCode::write || code == IrpCode::write_chain;
}

bool isRead(IrpCode code) {
    return code == IrpCode::read || code == IrpCode::read_chain;
}

uint32_t& countOf(HlioHandleInfo& handle, IrpCode code) {
    return isWrite(code) ? handle.writes : isRead(code) ? handle.reads : handle.others;
}

} // namespace

Hlio* hlio;

int hlioInit() {
    if (!hlio) hlio = new Hlio;
    return 0;
}

int hlioShutdown() {
    delete std::exchange(hlio, nullptr);
    return 0;
}

Hlio::Hlio() : VxwDevice("/dev/hlio") {}

Hlio::~Hlio() {
    while (Irp* irp = free_irps_.pop())
        delete irp;
}

// ---------------------------------------------------------------------------------------------------- channels

int Hlio::registerHandler(const char* name, uint32_t channel, Backplane* handler, uint32_t largest_write,
                          bool activates_next) {
    if (!name || !*name) return refuse(error_channel_name, "registration without a name", "");
    TaskLock lock;
    channels_.push_back({name, channel, handler, largest_write, activates_next});
    return 0;
}

int Hlio::unregisterHandler(const char* name, uint32_t channel) {
    TaskLock lock;
    for (auto info = channels_.begin(); info != channels_.end(); ++info) {
        if (!name || info->name != name || info->channel != channel) continue;
        for (auto* handles : {&info->in_progress, &info->others})
            for (HlioHandleInfo* handle : *handles) {
                handle->channel = nullptr;
                fail(*handle, error_no_channel);
            }
        channels_.erase(info);
        return 0;
    }
    return refuse(error_channel_name, "removal of an unknown name", name ? name : "");
}

bool Hlio::registered(uint32_t channel) const {
    return std::any_of(channels_.begin(), channels_.end(),
                       [=](const BpInfo& info) { return info.channel == channel; });
}

// Several channels may have one name: their users are spread over them.
BpInfo* Hlio::lookup(const char* name) {
    BpInfo* best = nullptr;
    for (BpInfo& info : channels_)
        if (std::string_view(name).starts_with(info.name) && (!best || info.open_count < best->open_count))
            best = &info;
    return best;
}

// ------------------------------------------------------------------------------------------------- open, close

VxwDeviceContext* Hlio::open(const char* rest, int flags, int) {
    const char* name = rest + (*rest == '/');
    TaskLock lock;
    BpInfo* channel = lookup(name);
    int error = 0;
    if (!channel)
        error = error_no_entry;
    else if (channel->exclusive)
        error = error_held_exclusively;
    else if (flags & hlio_exclusive && channel->open_count)
        error = error_not_exclusive;
    else if (flags & hlio_sole && channel->open_count)
        error = error_not_sole;
    if (error) {
        refuse(error, "open", name);
        return nullptr;
    }
    channel->exclusive = flags & hlio_exclusive;
    channel->open_count++;
    channel->total_opens++;
    auto* handle = new HlioHandleInfo(this);
    handle->channel = channel;
    handle->zero_copy = flags & hlio_zero_copy;
    handle->job = ++last_job_;
    channel->others.push_back(handle);
    return handle;
}

Hlio::Call::Call(const HlioHandleInfo& handle) : handler_(handle.channel ? handle.channel->handler : nullptr) {}

Hlio::Call::~Call() {
    const int result = errno;
    if (handler_) handler_->serveRequests();
    errno = result;
}

int Hlio::close(VxwDeviceContext* context) {
    HlioHandleInfo& handle = handleOf(context);
    const Call call(handle);
    BpInfo* channel = handle.channel;
    const bool in_line = handle.state != State::opened && handle.state != State::waiting;
    const bool failed = handle.state == State::failed;
    leaveLine(handle);
    handle.others++; // keeps it while its last requests come back at once
    if (channel && in_line) {
        if (std::exchange(handle.job_open, false))
            submit(handle, failed ? IrpCode::broken_off : IrpCode::end_of_job);
        submit(handle, IrpCode::close);
    }
    while (Irp* irp = handle.completed.pop())
        release(irp);
    while (Irp* irp = handle.deferred.pop())
        release(irp);
    handle.state = State::closed;
    if (channel) {
        if (--channel->open_count == 0) channel->exclusive = false;
        if (channel->activates_next || !in_line) activateNext(*channel);
    }
    handle.others--;
    destroyIfDone(handle);
    return 0;
}

void Hlio::destroyIfDone(HlioHandleInfo& handle) {
    if (handle.state == State::closed && !handle.reads && !handle.writes && !handle.others) delete &handle;
}

// ---------------------------------------------------------------------------------------------------- requests

Irp* Hlio::newIrp(HlioHandleInfo& handle, IrpCode code) {
    Irp* irp = free_irps_.pop();
    if (!irp) irp = new Irp;
    *irp = {.code = code, .job = handle.job, .channel = handle.channel->channel, .handle = &handle};
    return irp;
}

void Hlio::submit(Irp* irp) {
    HlioHandleInfo& handle = *irp->handle;
    countOf(handle, irp->code)++;
    if (Irp* done = handle.channel->handler->handleIrp(irp)) irpCompleted(done);
}

// The buffer of a read belongs to the channel, that of a write to us.
void Hlio::release(Irp* irp) {
    if (irp->chain) zbufDelete(irp->chain);
    if (irp->data && isRead(irp->code)) {
        irp->code = IrpCode::release_buffer;
        if (irp->handle->channel) irp->handle->channel->handler->handleIrp(irp);
    } else {
        delete[] irp->data;
    }
    if (free_irps_.size() < most_free_irps)
        free_irps_.push(irp);
    else
        delete irp;
}

void Hlio::irpCompleted(Irp* irp) {
    assert(irp->guard == Irp::valid);
    HlioHandleInfo& handle = *irp->handle;
    uint32_t& count = countOf(handle, irp->code);
    handle.others++; // keeps the handle until the end of this function
    count--;
    const bool gone = handle.state == State::closed;
    switch (irp->code) {
    case IrpCode::open:
        opened(handle, irp->status);
        break;
    case IrpCode::start:
        started(handle, *irp);
        break;
    case IrpCode::close:
        if (handle.channel && !handle.channel->activates_next) activateNext(*handle.channel);
        break;
    case IrpCode::read:
    case IrpCode::read_chain:
        if (gone) break;
        if (irp->status == error_channel_reset) { // a part of the job may be lost
            fail(handle, irp->status);
            break;
        }
        handle.completed.push(irp);
        wakeupReader(&handle);
        irp = nullptr;
        break;
    case IrpCode::write:
    case IrpCode::write_chain:
    case IrpCode::flush:
    case IrpCode::end_of_job:
    case IrpCode::broken_off:
        if (gone) break;
        if (irp->status)
            fail(handle, irp->status); // what was written is not printed
        else if (handle.canWrite())
            wakeupWriter(&handle);
        break;
    case IrpCode::read_credit:
        if (irp->parameter == 2 && !gone) {
            handle.most_reads = uint32_t(irp->argument);
            primeBackplane(handle);
        }
        break;
    default:
        break;
    }
    if (irp) release(irp);
    handle.others--;
    destroyIfDone(handle);
}

void Hlio::fail(HlioHandleInfo& handle, uint32_t error) {
    handle.saved_error = error;
    handle.state = State::failed;
    wakeupReader(&handle);
    wakeupWriter(&handle);
}

// ----------------------------------------------------------------------------------------------------- reading

void Hlio::primeBackplane(HlioHandleInfo& handle) {
    while (handle.canRead() && handle.reads + uint32_t(handle.completed.size()) < handle.most_reads)
        submit(handle, handle.zero_copy ? IrpCode::read_chain : IrpCode::read);
}

void Hlio::finishRead(HlioHandleInfo& handle) {
    release(handle.completed.pop());
    primeBackplane(handle);
    if (!handle.completed.empty()) wakeupReader(&handle);
}

int Hlio::read(VxwDeviceContext* context, void* buffer, int length) {
    HlioHandleInfo& handle = handleOf(context);
    const Call call(handle);
    if (handle.state == State::failed) return fails(handle.saved_error);
    if (!buffer) return fails(error_null_read);
    if (!handle.canRead() && !(handle.channel && handle.channel->exclusive))
        return fails(error_not_transferring_read);
    Irp* irp = handle.completed.front();
    if (!irp || length < 0) return fails(error_no_data);
    handle.job_value = irp->job;
    if (irp->status || irp->code == IrpCode::read_chain) {
        const uint32_t error = irp->status ? irp->status : error_zero_copy_handle;
        finishRead(handle);
        return fails(error);
    }
    const uint32_t count = std::min({uint32_t(length), handle.read_limit, irp->length - irp->consumed});
    if (count) std::memcpy(buffer, irp->data + irp->consumed, count);
    irp->consumed += count;
    if (irp->consumed == irp->length)
        finishRead(handle);
    else
        wakeupReader(&handle);
    return int(count);
}

int Hlio::readChain(HlioHandleInfo& handle, int* length) {
    if (!length) return fails(error_null_chain_read);
    if (!handle.canRead()) return fails(error_not_transferring_chain_read);
    *length = -1;
    Irp* irp = handle.completed.front();
    const uint32_t error = !irp          ? error_no_chain_data
                           : irp->status ? irp->status
                           : !irp->chain ? error_read_without_chain
                                         : 0;
    if (irp) handle.job_value = irp->job;
    const ZbufId chain = irp && !error ? std::exchange(irp->chain, 0) : 0;
    if (chain) *length = int(irp->length);
    if (irp) finishRead(handle);
    if (error) errno = int(error);
    return int(chain);
}

// ----------------------------------------------------------------------------------------------------- writing

int Hlio::write(VxwDeviceContext* context, const void* buffer, int length) {
    HlioHandleInfo& handle = handleOf(context);
    const Call call(handle);
    if (handle.state == State::failed) return fails(handle.saved_error);
    if (length == 0) return 0;
    if (!buffer || length < 0) return fails(error_null_write);
    if (handle.state != State::transferring) return fails(error_not_transferring);
    if (!handle.canWrite()) return fails(error_too_many_writes);
    const uint32_t most = handle.channel->largest_write;
    Irp* irp = newIrp(handle, IrpCode::write);
    irp->length = most ? std::min(uint32_t(length), most) : uint32_t(length);
    irp->data = new uint8_t[irp->length];
    std::memcpy(irp->data, buffer, irp->length);
    return writeIrp(handle, irp);
}

int Hlio::writeIrp(HlioHandleInfo& handle, Irp* irp) {
    const int length = int(irp->length);
    submit(irp);
    return handle.state == State::failed ? fails(handle.saved_error) : length;
}

// The chain is the printer link's from here on, unless this fails.
int Hlio::writeChain(HlioHandleInfo& handle, const ZbufRequest* request) {
    if (!request) return fails(error_null_chain_write);
    if (handle.state != State::transferring) return fails(error_not_transferring_chain);
    if (!handle.canWrite()) return fails(error_too_many_writes);
    const int whole = zbufLength(request->chain);
    if (whole < 0 || request->length < 0) return fails(error_null_chain_write);
    const uint32_t length = uint32_t(std::min(whole, request->length)), most = handle.channel->largest_write;
    if (most && length > most) return fails(error_chain_too_long);
    Irp* irp = newIrp(handle, IrpCode::write_chain);
    irp->chain = request->chain;
    irp->at = zbufData(request->chain);
    irp->length = length;
    return writeIrp(handle, irp);
}

} // namespace vireo
