#include "printerlink/iio_mgr.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "platform/semaphore.h"
#include "platform/watchdog.h"
#include "printerlink/hlio.h"
#include "printerlink/log_codes.h"
#include "settings/printer.h"

#include <algorithm>

namespace vireo {

using namespace backplane;

namespace {

constexpr int task_priority = 60, task_stack = 0x2000;
constexpr int seconds = 100; // in ticks
constexpr int heartbeat_ticks = 5 * seconds, read_timer_ticks = seconds / 2, write_timer_ticks = seconds / 10;
constexpr int exception_time_out = 30 * seconds;

} // namespace

IioMgr* IioMgrPtr;

IioMgr::IioMgr(Hlio& device, Transport& transport)
    : device_(device), link_{.transport = transport, .issuer = device}, menu_(link_), config_(link_),
      lookup_by_name_(link_, streams_, LookupChannel::By::name),
      lookup_by_id_(link_, streams_, LookupChannel::By::number), borrowed_(link_, streams_),
      registration_(transport, [this] { registerChannels(); }), wake_(semBCreate(0, 0)) {
    transport.setReceiver(this);
}

void IioMgr::start() {
    struct Task {
        static void run(IioMgr* self) { self->BpTask(); }
    };
    taskSpawn("tBpTask", task_priority, 0, task_stack, Task::run, this);
}

void IioMgr::wake() {
    semGive(wake_);
}

// ---------------------------------------------------------------------------------------------------- the task

void IioMgr::beatHeart(intptr_t self) {
    auto& manager = *reinterpret_cast<IioMgr*>(self);
    manager.link_.transport.transIncrementHeartbeat();
    wdStart(manager.heartbeat_, heartbeat_ticks, beatHeart, self);
}

void IioMgr::BpTask() {
    heartbeat_ = wdCreate();
    beatHeart(reinterpret_cast<intptr_t>(this));
    link_.transport.transportInit();
    for (;;) {
        const int patience = std::min(read_timer_.ticksLeft(), write_timer_.ticksLeft());
        if (semTake(wake_, patience) != 0 && patience == heartbeat_ticks)
            link_.transport.transIncrementHeartbeat();
        errno = 0;
        servicePass();
    }
}

int IioMgr::Timer::ticksLeft() const {
    const uint64_t now = tick64Get();
    if (!due_) return heartbeat_ticks;
    return due_ > now ? int(std::min<uint64_t>(due_ - now, heartbeat_ticks)) : 0;
}

bool IioMgr::Timer::rings() {
    if (!hasCome(due_)) return false;
    due_ = 0;
    return true;
}

bool IioMgr::Timer::set(int ticks) {
    if (due_) return false;
    due_ = tick64Get() + uint64_t(ticks);
    return true;
}

// The lock keeps the tasks that are woken on the way from changing the channels under our feet.
void IioMgr::servicePass() {
    TaskLock lock;
    link_.transport.serviceTransport(halt_ != Halt::asked);
    serviceTimers();
    serveAll();
    if (halt_ == Halt::asked || link_.transport.restartAsked()) restart();
}

bool IioMgr::serveAll() {
    while (iioServiceChannels() || link_.transport.servicePhantoms()) {
    }
    has_requests_ = false;
    bool has_new_timer = false;
    for (auto& [number, stream] : streams_) {
        if (stream->holdsPrintData()) has_new_timer |= read_timer_.set(read_timer_ticks);
        if (stream->holdsAnswers()) has_new_timer |= write_timer_.set(write_timer_ticks);
    }
    return has_new_timer;
}

// They run only while some channel holds data that nothing else may move.
void IioMgr::serviceTimers() {
    if (read_timer_.rings())
        for (auto& [number, stream] : streams_)
            stream->readTimer();
    if (write_timer_.rings())
        for (auto& [number, stream] : streams_)
            stream->writeTimer();
}

bool IioMgr::iioServiceChannels() {
    bool worked = false;
    auto service = [&](auto& channel) {
        if (!channel.due()) return;
        channel.service();
        worked = true;
    };
    for (auto& [number, stream] : streams_)
        service(*stream);
    for (auto& channel : datagrams_.all())
        service(*channel);
    service(menu_);
    service(config_);
    if (exception_.text) printExceptionPiece();
    return worked;
}

void IioMgr::setHalt(Halt halt) {
    halt_ = halt;
    wake();
}

// The printer sees a fresh card that waits for it, and the card starts anew.
void IioMgr::restart() {
    dmSetUint32(key_link_state, link_down);
    link_.transport.giveUpLink();
    taskDelay(seconds);
    for (;;) {
        resetCard();
        taskDelay(5 * seconds);
    }
}

// --------------------------------------------------------------------------------------------- tasks' requests

Irp* IioMgr::handleIrp(Irp* irp) {
    if (halt_ == Halt::asked) {
        irp->status = error_no_channel;
        return irp;
    }
    Irp* result = irp;
    const uint32_t channel = irp->channel, kind = channel & mapped_kind_mask;
    if (channel & datagram_channel_bit) {
        if (DgramChannel* found = datagrams_.findChannel(channel))
            result = found->handleIrp(irp);
        else
            logError(log_bad_channel, "a request for the unknown channel 0x%x", channel);
    } else if (!(channel & mapped_channel_bit)) {
        if (StreamChannel* found = findStream(channel))
            result = found->handleIrp(irp);
        else
            logError(log_bad_channel, "a request for the unknown channel 0x%x", channel);
    } else {
        switch (kind) {
        case channel_lookup_by_name:
            result = lookup_by_name_.handleIrp(irp);
            break;
        case channel_lookup_by_id:
            result = lookup_by_id_.handleIrp(irp);
            break;
        case channel_generic:
        case channel_scan:
            result = borrowed_.handleIrp(irp, int(channel & ~mapped_kind_mask));
            break;
        case channel_menu:
            result = menu_.handleIrp(irp);
            break;
        case channel_config:
            result = config_.handleIrp(irp);
            break;
        default:
            logError(log_bad_channel, "a request for the unknown channel 0x%x", channel);
        }
    }
    has_requests_ |= !result;
    if (channel & datagram_channel_bit) wake(); // a buffer that came back may be waited for
    return result;
}

// Only "tBpTask" may wait, as it does for the oldest printers, and it keeps the timers.
void IioMgr::serveRequests() {
    if (has_requests_ && (link_.protocol.level == 0 || serveAll())) wake();
}

StreamChannel* IioMgr::findStream(uint32_t number) {
    auto found = number <= last_generic_channel ? streams_.find(uint16_t(number)) : streams_.end();
    return found == streams_.end() ? nullptr : found->second.get();
}

// ----------------------------------------------------------------------------------------------------- packets

void IioMgr::iioProcessIncomingPacket(BpPacket* packet) {
    StreamChannel* stream = findStream(packet->header.channel);
    switch (packet->header.packet_class) {
    case read_request:
        return stream ? stream->takeReadRequest(packet) : link_.transport.drop(packet);
    case write_request:
        if (stream) return stream->takeWriteRequest(packet);
        packet->header.length = 0;
        packet->header.result = packet->header.kind = packet->header.action = 0;
        packet->header.data_error = data_discarded;
        return link_.transport.transSendPacket(packet);
    case pgp_request:
        return processRequest(packet);
    case cgp_packet:
        return registration_.takePacket(packet);
    default:
        return processDatagram(packet);
    }
}

void IioMgr::processDatagram(BpPacket* packet) {
    iioPktHdrType& header = packet->header;
    const uint16_t action = header.datagramAction();
    const bool credit = header.packet_class == datagram_credit;
    const bool known_code = header.code == datagram_filled || (credit && header.code == datagram_lent);
    const bool known_action = action == datagram_empty || action == datagram_reply ||
                              action == datagram_last_reply ||
                              action == (credit ? datagram_answer_in_place : datagram_request);
    const bool returned = action == datagram_return;
    DgramChannel* channel = datagrams_.findChannel(header, link_.protocol.level);
    if (!returned && channel && known_code && known_action && header.sub_operation == 0 &&
        header.length <= channel->size() &&
        link_.transport.contains(header.address, std::max(header.length, credit ? header.buffer_size : 0)))
        return channel->ProcessPacket(packet);
    if (!returned)
        logError(log_bad_packet, "a datagram packet for channel %u was refused: code %u, action %u, %u bytes",
                 header.channel, header.code, action, header.length);
    header.result = returned ? result_done : result_malformed;
    header.length = 0;
    link_.transport.transSendPacket(packet);
}

// ---------------------------------------------------------------------------------------------------- channels

StreamChannel* IioMgr::addStream(uint16_t number, std::string name) {
    auto& place = streams_[number];
    if (!place) place = std::make_unique<StreamChannel>(link_, number, std::move(name));
    return place.get();
}

DgramChannel* IioMgr::addDatagramChannel(DgramChannel::Kind kind, uint16_t number, uint32_t size) {
    constexpr int buffers = 4;
    char name[24];
    uint32_t id = channel_xip_datagram + number;
    std::snprintf(name, sizeof name, "xipdg%02X.0", number);
    if (kind == DgramChannel::Kind::request) {
        id = channel_pml_request;
        std::snprintf(name, sizeof name, "pmlRequest.0");
    } else if (kind == DgramChannel::Kind::trap) {
        id = channel_pml_trap;
        std::snprintf(name, sizeof name, "pmlTrap.0");
    } else if (number == proxy_control_channel) {
        id = channel_xip_control;
        std::snprintf(name, sizeof name, "xipctrl.0");
    }
    if (DgramChannel* channel = datagrams_.findChannel(id)) return channel;
    link_.transport.datagramPool().bufCreate(buffers);
    return datagrams_.addChannel(std::make_unique<DgramChannel>(link_, kind, number, id, name, size));
}

// Runs once for each printer that identifies itself; what is there already stays as it is.
void IioMgr::registerChannels() {
    auto add = [&](const std::string& name, uint32_t channel, uint32_t largest, bool activates_next) {
        if (!device_.registered(channel) &&
            device_.registerHandler(name.c_str(), channel, this, largest, activates_next) != 0)
            logError(log_registration, "the channel %s could not be registered: 0x%x", name.c_str(), errno);
    };
    for (auto& [number, stream] : streams_)
        add(stream->name(), number, 0, true);
    for (auto& channel : datagrams_.all())
        add(channel->name(), channel->id(), channel->size(), false);
    add("menu", channel_menu, 0, true);
    add("config", channel_config, 0, true);
    add("lookupByName", channel_lookup_by_name, 0, true);
    add("lookupById", channel_lookup_by_id, 0, true);
    for (uint32_t i = 1; i <= BorrowedChannels::last; i++)
        add("generic", channel_generic + i, 0, true);
    add("scan", channel_scan, 0, true);

    channels_registered_ = true;
    if (dmSetUint32(key_link_state, link_ready) < 0 ||
        dmSetUint32(key_printer_not_ready, uint32_t(status_[0])) < 0)
        logError(log_registration, "the printer's state could not be stored: 0x%x", errno);
}

// ---------------------------------------------------------------------------------------------- exception text

int IioMgr::iioPrintException(const char* text, int length) {
    if (!channels_registered_ || exception_.text) return -1;
    exception_ = {text, length, 0, exception_.channel};
    for (int ticks = 0; ticks < exception_time_out && exception_.text; ticks++) {
        wake();
        taskDelay(1);
    }
    exception_.text = nullptr;
    return exception_.printed == length ? 0 : -1;
}

void IioMgr::printExceptionPiece() {
    auto print = [this](StreamChannel& channel) {
        int count = 0;
        while (exception_.printed < exception_.length &&
               (count = channel.printAtOnce(exception_.text + exception_.printed,
                                            exception_.length - exception_.printed)) > 0) {
            exception_.printed += count;
            exception_.channel = &channel;
        }
    };
    if (exception_.channel)
        print(*exception_.channel);
    else
        for (auto& [number, stream] : streams_)
            if (!exception_.channel) print(*stream);
    if (exception_.printed == exception_.length) exception_.text = nullptr;
}

std::string IioMgr::describe() const {
    std::string text;
    for (auto& [number, stream] : streams_)
        text += stream->describe();
    for (auto& channel : datagrams_.all())
        text += channel->describe();
    return text;
}

} // namespace vireo
