#include "printerlink/transport.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "platform/io.h"
#include "platform/task.h"
#include "printerlink/log_codes.h"
#include "settings/card.h"
#include "settings/printer.h"

#include <cstring>

namespace vireo {

using namespace backplane;

namespace {

constexpr int write_buffers_at_start = 64;
constexpr uint16_t header_size = sizeof(iioPktHdrType), geometry_slot_size = header_size << 8;
constexpr uint32_t start_resumes = 2; // the link goes on where it was

struct ChannelNames {
    const char *device, *description;
};
constexpr ChannelNames channel_names[] = {
    {"novell.0", "IPX/SPX"}, {"lanman.0", "DLC/LLC"}, {"tcpip.0", "TCP/IP"}, {"atalk1.0", "ATALK"},
    {"atalk2.0", "ATALK"},   {"print.0", "PRINT"},    {"dmode.0", "IPX-DM"}, {"ipp.0", "IPP"},
};
static_assert(std::size(channel_names) == Transport::print_channels);

bool hasChannelName(unsigned channel) {
    return channel >= 1 && channel <= std::size(channel_names);
}

bool resumes() {
    return dmGetUint32D(cKeyVrStartType, 0) == start_resumes;
}

} // namespace

const char* getChannelName(unsigned channel) {
    return hasChannelName(channel) ? channel_names[channel - 1].device : nullptr;
}

const char* getExtChannelName(unsigned channel) {
    return hasChannelName(channel) ? channel_names[channel - 1].description : nullptr;
}

// -------------------------------------------------------------------------------------------- life of the link

Transport::Transport(Slot& slot) : slot_(slot), write_buffers_(write_buffers_at_start) {
    if (!resumes()) clearBlock();
}

// The offset words tell the printer that a fresh card waits.
void Transport::clearBlock() {
    for (uint16_t offset = 0; offset < cleared_block_size; offset += 2)
        slot_.write(Register(offset), 0);
    slot_.write(Register::offset_low, offset_low_fresh);
    slot_.write(Register::offset_high, offset_high_fresh);
}

void Transport::transportInit() {
    if (resumes()) {
        write_index_ = slot_.read(Register::card_producer);
        read_index_ = slot_.read(Register::card_consumer);
        return;
    }
    while (slot_.read(Register::offset_low) || slot_.read(Register::offset_high))
        taskDelay(sysClkRateGet());
    for (Register each : {Register::card_producer, Register::card_consumer, Register::card_error,
                          Register::unused, Register::printer_producer, Register::printer_ring_low,
                          Register::printer_ring_high, Register::card_ring_low, Register::card_ring_high})
        slot_.write(each, 0);
    slot_.write(Register::ring_geometry, uint16_t(slots() | geometry_slot_size));
    write_index_ = read_index_ = 0;
    setCardStatus(status_initialised);
    transIncrementHeartbeat();
}

void Transport::transIncrementHeartbeat() {
    constexpr uint16_t wraps_at = 65535;
    slot_.write(Register::heartbeat, uint16_t((slot_.read(Register::heartbeat) + 1) % wraps_at));
}

void Transport::giveUpLink() {
    const bool interrupts = printerWantsInterrupts();
    clearBlock();
    if (interrupts) slot_.write(Register::status_doorbell, 1);
}

uint16_t Transport::getCardStatus() const {
    return slot_.read(Register::card_status);
}

void Transport::setCardStatus(uint16_t status) {
    slot_.write(Register::card_status, status);
    if (printerWantsInterrupts()) slot_.write(Register::status_doorbell, 1);
}

void Transport::setCardError(uint16_t error) {
    slot_.write(Register::card_error, error);
}

// ------------------------------------------------------------------------------------------------------ copies

bool Transport::read(void* to, uint32_t address, uint32_t length) {
    if (!length || slot_.printerRead(to, address, length)) return true;
    logError(log_bad_address, "the printer named %u bytes at 0x%x, which it does not have", length, address);
    return false;
}

bool Transport::write(uint32_t address, const void* from, uint32_t length) {
    if (!length || slot_.printerWrite(address, from, length)) return true;
    logError(log_bad_address, "the printer wants %u bytes at 0x%x, which it does not have", length, address);
    return false;
}

bool Transport::contains(uint32_t address, uint32_t length) const {
    if (slot_.contains(address, length)) return true;
    logError(log_bad_address, "the printer lends %u bytes at 0x%x, which it does not have", length, address);
    return false;
}

// ------------------------------------------------------------------------------------------------------- rings

uint32_t Transport::ringBase(Register low, Register high) const {
    return slot_.read(low) | uint32_t(slot_.read(high)) << 16;
}

// A producer index outside the ring would bring old headers back: never more than one round.
int Transport::transPacketsPending() {
    const int count = slots(), producer = slot_.read(Register::printer_producer);
    const bool outside = producer >= std::max(count, 2);
    if (outside && !bad_index_)
        logError(log_bad_index, "the printer's ring has %d slots, but it stands at %d", count, producer);
    bad_index_ = outside; // said once
    if (outside || count == 0) return 0;
    return count == 1 ? producer : (producer - read_index_ % count + count) % count;
}

bool Transport::servicePhantoms() {
    const bool any = !phantoms_.empty();
    while (BpPacket* packet = phantoms_.pop())
        receiver_->iioProcessIncomingPacket(packet);
    return any;
}

void Transport::serviceTransport(bool take_packets) {
    while (BpPacket* packet = phantoms_.pop())
        receiver_->iioProcessIncomingPacket(packet);
    if (take_packets)
        for (int n = transPacketsPending(); n > 0; n--)
            transReceivePacket();

    const uint16_t task = slot_.read(Register::card_task);
    if (task == task_reinitialise) {
        restart_asked_ = true;
    } else if (task) {
        setCardStatus(getCardStatus() | status_task_acknowledged);
        slot_.write(Register::card_task, 0);
    }
    if (uint16_t error = slot_.read(Register::printer_error)) dmSetUint32(key_printer_error, error);
}

BpPacket* Transport::newPacket() {
    BpPacket* packet = free_packets_.pop();
    if (!packet) packet = new BpPacket;
    packet->phantom = false;
    packet->consumed = 0;
    return packet;
}

void Transport::transReceivePacket() {
    const uint16_t count = slots();
    BpPacket* packet = newPacket();
    iioPktHdrType& header = packet->header;
    const bool whole = read(&header,
                            ringBase(Register::printer_ring_low, Register::printer_ring_high) +
                                uint32_t(read_index_) * header_size,
                            header_size);
    read_index_ = uint16_t((read_index_ + 1) % count);
    slot_.write(Register::card_consumer, read_index_);
    if (!whole || header.packet_class > datagram_credit) return free_packets_.push(packet);

    const bool has_data =
        (header.packet_class == pgp_request || header.packet_class == cgp_packet) && header.length;
    if (has_data && (header.length > largest_gp_data || !read(packet->data, header.address, header.length))) {
        logError(log_bad_length, "a request of class %d, code %d with %u bytes was refused",
                 header.packet_class, header.code, header.length);
        header.length = 0;
        if (header.packet_class != pgp_request) return free_packets_.push(packet);
        header.result = result_malformed;
        return transSendPacket(packet);
    }
    packet->data[has_data ? header.length : 0] = 0;
    receiver_->iioProcessIncomingPacket(packet);
}

void Transport::transSendPacket(BpPacket* packet) {
    iioPktHdrType& header = packet->header;
    if (packet->phantom) return free_packets_.push(packet);

    const bool has_data =
        (header.packet_class == pgp_request || header.packet_class == cgp_packet) && header.length;
    if (has_data) write(header.address, packet->data, header.length);

    const bool ends_print_data = header.packet_class == read_request && header.channel < first_mapped_channel &&
                                 (header.action == action_flush || header.action == action_end_of_job);
    if (ends_print_data && dmGetUint32D(key_phantom_end_of_job, 0) == 1 &&
        std::exchange(header.action, action_none) == action_end_of_job)
        sendPhantomSyncEojAck(header);

    const uint16_t count = slots();
    if (count && write(ringBase(Register::card_ring_low, Register::card_ring_high) +
                           uint32_t(write_index_) * header_size,
                       &header, header_size)) {
        write_index_ = uint16_t((write_index_ + 1) % count);
        slot_.write(Register::card_producer, write_index_);
        if (printerWantsInterrupts()) KedvirIiiIsr();
    }
    free_packets_.push(packet);
}

// Some printers never say that a job has ended: the card says it to itself.
void Transport::sendPhantomSyncEojAck(const iioPktHdrType& end_of_job) {
    BpPacket* packet = newPacket();
    packet->phantom = true;
    packet->header = {};
    packet->header.packet_class = write_request;
    packet->header.tag = end_of_job.tag;
    packet->header.count = end_of_job.count;
    packet->header.channel = end_of_job.channel;
    packet->header.job = end_of_job.job;
    packet->header.action = job_finished;
    phantoms_.push(packet);
}

} // namespace vireo
