// Whose turn it is on a channel, and the control requests. A task's `select` drives its job: the first one puts
// the handle in line, and when it is ready for writing, the job has started.

#include "printerlink/hlio.h"
#include "printerlink/hlio_handle.h"

#include <algorithm>
#include <utility>

namespace vireo {

using State = HlioHandleInfo::State;

// ---------------------------------------------------------------------------------------------------- the line

int Hlio::select(HlioHandleInfo& handle, const SelectNode& node) {
    const int result = handleSelect(&handle, node);
    if (handle.state == State::opened && handle.channel) {
        BpInfo& channel = *handle.channel;
        channel.others.remove(&handle);
        channel.in_progress.push_back(&handle);
        handle.state = State::waiting;
        if (channel.in_progress.front() == &handle) activate(handle);
    } else if (handle.state == State::active && handle.channel->exclusive && !handle.job_open) {
        handle.job_open = true; // the next job on the same handle
        handle.state = State::starting;
        submit(handle, IrpCode::start);
    }
    primeBackplane(handle);
    const bool broken = handle.state == State::failed || !handle.channel;
    if (broken || (handle.canRead() && !handle.completed.empty())) wakeupReader(&handle);
    if (broken || handle.canWrite()) wakeupWriter(&handle);
    return result;
}

void Hlio::activate(HlioHandleInfo& handle) {
    handle.state = State::active;
    handle.job_open = true;
    submit(handle, IrpCode::open);
}

void Hlio::activateNext(BpInfo& channel) {
    if (!channel.in_progress.empty() && channel.in_progress.front()->state == State::waiting)
        activate(*channel.in_progress.front());
}

void Hlio::leaveLine(HlioHandleInfo& handle) {
    if (!handle.channel) return;
    handle.channel->in_progress.remove(&handle);
    handle.channel->others.remove(&handle);
}

void Hlio::opened(HlioHandleInfo& handle, uint32_t status) {
    if (handle.state != State::active) return; // closed meanwhile
    if (status) {
        handle.job_open = false;
        return fail(handle, status);
    }
    while (Irp* irp = handle.deferred.pop())
        submit(irp);
    if (handle.state != State::active) return;
    handle.state = State::starting;
    submit(handle, IrpCode::start);
}

void Hlio::started(HlioHandleInfo& handle, const Irp& irp) {
    if (handle.state != State::starting) return;
    if (irp.status) return fail(handle, irp.status);
    if (irp.result) handle.channel->largest_write = uint32_t(irp.result);
    handle.state = State::transferring;
    primeBackplane(handle);
    wakeupWriter(&handle);
}

// An exclusive handle keeps the channel for its next job; any other makes room for the next one in line.
int Hlio::endJob(HlioHandleInfo& handle, IrpCode how) {
    if (handle.state == State::finishing) return 0;
    BpInfo& channel = *handle.channel;
    handle.job_open = false;
    submit(handle, how);
    if (handle.state != State::transferring) return fails(handle.saved_error);
    if (channel.exclusive) {
        handle.state = State::active;
        return 0;
    }
    handle.state = State::finishing;
    if (channel.activates_next) {
        channel.in_progress.remove(&handle);
        channel.others.push_back(&handle);
        activateNext(channel);
    }
    return 0;
}

// -------------------------------------------------------------------------------------------- control requests

int Hlio::ioctl(VxwDeviceContext* context, int command, intptr_t argument) {
    HlioHandleInfo& handle = handleOf(context);
    const Call call(handle);
    if (command == fio_select) return select(handle, *reinterpret_cast<const SelectNode*>(argument));
    if (command == fio_unselect) return handleUnselect(&handle, *reinterpret_cast<const SelectNode*>(argument));
    if (command == hlio_saved_error && handle.state == State::failed) return int(handle.saved_error);
    if (handle.state == State::failed) return fails(handle.saved_error);
    if (!handle.channel) return fails(error_no_channel);
    return control(handle, command, argument);
}

int Hlio::control(HlioHandleInfo& handle, int command, intptr_t argument) {
    auto* number = reinterpret_cast<int*>(argument);
    const bool early = handle.state < State::transferring;
    switch (command) {
    case hlio_bytes_readable:
        *number = handle.canRead() && !handle.completed.empty()
                      ? int(handle.completed.front()->length - handle.completed.front()->consumed)
                      : 0;
        return 0;
    case hlio_bytes_writable:
        *number = !handle.canWrite()              ? 0
                  : handle.channel->largest_write ? int(handle.channel->largest_write)
                                                  : -1;
        return 0;
    case hlio_set_job:
        handle.job = uint32_t(argument);
        return 0;
    case hlio_get_job:
        return int(handle.job);
    case hlio_most_writes:
        handle.most_writes = uint32_t(argument);
        return 0;
    case hlio_set_read_size:
        handle.read_limit = uint32_t(argument);
        break;
    }
    if (early) {
        if (!(command & hlio_deferrable)) return fails(error_not_active);
        Irp* irp = newIrp(handle, IrpCode::control);
        irp->parameter = command;
        irp->argument = argument;
        handle.deferred.push(irp);
        return 0;
    }
    switch (command) {
    case hlio_flush: {
        if (!handle.job_open) return 0; // its data is on the way with its end
        Irp* irp = newIrp(handle, IrpCode::flush);
        irp->parameter = argument;
        submit(irp);
        return 0;
    }
    case hlio_end_of_job:
        return endJob(handle, IrpCode::end_of_job);
    case hlio_break_off:
        return endJob(handle, IrpCode::broken_off);
    case hlio_job_value:
        return int(handle.job_value);
    case hlio_free_writes:
        return int(handle.most_writes - std::min(handle.writes, handle.most_writes));
    case hlio_write_chain:
        return writeChain(handle, reinterpret_cast<const ZbufRequest*>(argument));
    case hlio_read_chain:
        return readChain(handle, number);
    case hlio_saved_error: {
        const uint32_t kind = handle.channel->channel & mapped_kind_mask;
        if (kind != channel_generic && kind != channel_scan) return int(handle.saved_error);
        break;
    }
    }
    return passOn(handle, command, argument);
}

// What the channel itself answers.
int Hlio::passOn(HlioHandleInfo& handle, int command, intptr_t argument) {
    Irp* irp = newIrp(handle, IrpCode::control);
    irp->parameter = command;
    irp->argument = argument;
    handle.others++;
    irp = handle.channel->handler->handleIrp(irp);
    if (!irp) return 0; // it became a request of its own
    handle.others--;
    const uint32_t status = irp->status;
    const int result = irp->result;
    release(irp);
    return status ? fails(status) : result;
}

std::string Hlio::describe() const {
    std::string text;
    for (const BpInfo& channel : channels_) {
        char line[120];
        std::snprintf(line, sizeof line, "%-16s 0x%08x: %d open, %d in line, %u opened in all\n",
                      channel.name.c_str(), channel.channel, channel.open_count,
                      int(channel.in_progress.size()), channel.total_opens);
        text += line;
    }
    return text;
}

} // namespace vireo
