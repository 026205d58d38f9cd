#include "board/ethernet/rtl8139.h"

#include "board/ethernet/frame_checks.h"
#include "board/kernel/kernel.h"
#include "board/kernel/memory.h"

#include <algorithm>

namespace ethernet {

using namespace rtl8139;

Rtl8139::Rtl8139(int interrupt_vector) {
    vendor = pci_vendor;
    device = pci_device;
    vector = interrupt_vector;
    reset();
}

void Rtl8139::reset() {
    set(command, 0);
    set(interrupt_mask, 0);
    set(transmit_config, version_c_plus);
    set(receive_config, 0);
    set(largest_receive, 0);
    set(phy_control, phy_negotiate);
    set(phy_advertise,
        ability_10_half | ability_10_full | ability_100_half | ability_100_full | ability_ethernet);
    transmit_ = receive_ = {};
    status_ = 0;
    transmitting_ = false;
    jack.answerCalls(false);
    applyCommand();
    refreshMedia();
}

// ------------------------------------------------------------------------------------------------------ registers

uint32_t Rtl8139::readRegister(uint32_t offset, int width) {
    if (offset + static_cast<uint32_t>(width) > window_size) return 0xFFFFFFFF;
    if (offset == interrupt_status) run();
    set(interrupt_status, status_);
    refreshMedia();
    uint32_t value = 0;
    std::memcpy(&value, registers_ + offset, static_cast<size_t>(width));
    return value;
}

void Rtl8139::writeRegister(uint32_t offset, int width, uint32_t value) {
    if (offset + static_cast<uint32_t>(width) > window_size) return;
    const bool is_locked = registers_[config_lock] != config_unlocked;
    if (is_locked && (offset == config_0 || offset == config_1 || offset == config_3 || offset == config_5))
        return;
    if (offset < transmit_ring && width != 4) return; // the station address and the multicast filter
    std::memcpy(registers_ + offset, &value, static_cast<size_t>(width));

    switch (offset) {
    case command:
        if (value & command_reset) return reset();
        applyCommand();
        break;
    case transmit_config:
        set(transmit_config, (value & ~version_bits) | version_c_plus);
        loopback_ = (value & transmit_loopback) == transmit_loopback;
        applyCommand();
        break;
    case interrupt_status:
        status_ &= static_cast<uint16_t>(~value);
        return raiseIfAllowed();
    case interrupt_mask:
        jack.answerCalls(value != 0);
        break;
    case transmit_ring:
        transmit_ = {value, 0};
        break;
    case receive_ring:
        receive_ = {value, 0};
        break;
    case missed_frames:
        set(missed_frames, 0);
        return;
    case transmit_poll:
        transmitting_ |= (value & poll_normal_ring) != 0;
        break;
    case phy_control:
        applyPhyControl();
        return;
    default:
        return;
    }
    run();
    raiseIfAllowed();
}

uint32_t Rtl8139::readConfiguration(uint32_t offset, int width) {
    uint32_t value = 0;
    if (offset + static_cast<uint32_t>(width) <= sizeof configuration_)
        std::memcpy(&value, configuration_ + offset, static_cast<size_t>(width));
    return value;
}

void Rtl8139::writeConfiguration(uint32_t offset, int width, uint32_t value) {
    if (offset + static_cast<uint32_t>(width) <= sizeof configuration_)
        std::memcpy(configuration_ + offset, &value, static_cast<size_t>(width));
}

void Rtl8139::applyCommand() {
    jack.listen((registers_[command] & command_receive) && !loopback_);
}

void Rtl8139::raiseIfAllowed() {
    if (status_ & get(interrupt_mask)) kernel::raiseInterrupt(vector);
}

// ------------------------------------------------------------------------------------------------------------ PHY

void Rtl8139::applyPhyControl() {
    const uint16_t control = get(phy_control);
    set(phy_control, control & phy_reset ? phy_negotiate : control & ~phy_renegotiate);
}

// The other end of the cable can do everything that this one can, and agrees at once.
void Rtl8139::refreshMedia() {
    constexpr uint16_t partner =
        ability_10_half | ability_10_full | ability_100_half | ability_100_full | ability_ethernet;
    const bool is_up = jack.plugged();
    uint16_t control = get(phy_control);
    bool is_fast = control & phy_100_megabit;
    if (control & phy_negotiate) {
        const uint16_t common = get(phy_advertise) & partner;
        is_fast = common & (ability_100_full | ability_100_half);
        const bool is_full = common & (is_fast ? ability_100_full : ability_10_full);
        control = static_cast<uint16_t>(is_full ? control | phy_full_duplex : control & ~phy_full_duplex);
    }
    constexpr uint16_t abilities = 0x7809; // all four modes, negotiation, extended registers
    set(phy_control, control);
    set(phy_status, is_up ? abilities | phy_link | phy_negotiated : abilities);
    set(phy_partner, is_up ? partner : 0);
    set(media_status, is_fast ? 0 : media_10_megabit);
}

// --------------------------------------------------------------------------------------------------------- frames

void Rtl8139::run() {
    if (jack.answer()) stall_reported_ = false;
    if (link_ != jack.plugged()) {
        link_ = !link_;
        status_ |= link_changed;
    }
    if (const uint32_t missed = jack.takeMissed()) {
        set(missed_frames, std::min<uint32_t>(get(missed_frames) + missed, 0xFFFFFF));
        status_ |= receive_overflow | fifo_overflow;
    }
    receiveFrames();
    sendFrames();
}

Descriptor* Rtl8139::Ring::descriptor() const {
    const uint32_t at = address + next * static_cast<uint32_t>(sizeof(Descriptor));
    return static_cast<Descriptor*>(kernel::cardMemory(at, sizeof(Descriptor)));
}

void Rtl8139::sendFrames() {
    while (transmitting_ && registers_[command] & command_transmit) {
        Descriptor* descriptor = transmit_.descriptor();
        if (!descriptor) {
            status_ |= system_error;
            transmitting_ = false;
            return;
        }
        if (!(descriptor->status & owned_by_chip)) {
            transmitting_ = false;
            return;
        }
        const size_t length = descriptor->status & transmit_length;
        const auto* bytes = static_cast<const uint8_t*>(kernel::cardMemory(descriptor->buffer, length));
        constexpr uint32_t whole = first_part | last_part;
        const bool is_sound = bytes && length >= header_size && length <= largest_frame - check_sequence_size &&
                              (descriptor->status & whole) == whole;
        if (is_sound && loopback_) {
            store({bytes, length});
        } else if (is_sound && !jack.send({bytes, length})) {
            return; // the wire is busy and will call
        }
        uint32_t outcome = is_sound ? 0 : sent_with_error;
        if (disturb_sending) outcome |= disturb_sending();
        status_ |= outcome & sent_with_error ? transmit_error : transmitted;
        const uint32_t status = descriptor->status;
        descriptor->status = (status & (end_of_ring | whole | transmit_length)) | outcome;
        transmit_.advance(status);
    }
}

void Rtl8139::receiveFrames() {
    while (!jack.inbound().empty()) {
        const bool is_on = registers_[command] & command_receive && !loopback_;
        if (is_on && store(jack.inbound().front()) == Outcome::no_descriptor) {
            if (!stall_reported_) status_ |= receive_overflow | fifo_overflow;
            stall_reported_ = true;
            return;
        }
        jack.drop();
    }
}

bool Rtl8139::accepts(Frame frame) const {
    const uint32_t rules = get(receive_config);
    if (rules & accept_all) return true;
    if (isBroadcast(frame)) return rules & accept_broadcast;
    if (isMulticast(frame)) {
        const uint32_t bit = addressHash(frame.data()) >> 26;
        return rules & accept_multicast && get(bit < 32 ? multicast_low : multicast_high) >> bit % 32 & 1;
    }
    return rules & accept_own && std::memcmp(frame.data(), registers_ + station_address, address_size) == 0;
}

Rtl8139::Outcome Rtl8139::store(Frame frame) {
    const size_t length = frame.size() + check_sequence_size;
    if (!accepts(frame) || length > get(largest_receive)) return Outcome::done;
    Descriptor* descriptor = receive_.descriptor();
    if (!descriptor || !(descriptor->status & owned_by_chip)) return Outcome::no_descriptor;

    const uint32_t room = descriptor->status & received_length;
    auto* buffer = static_cast<uint8_t*>(kernel::cardMemory(descriptor->buffer, room));
    if (!buffer || room < length) {
        status_ |= buffer ? receive_error : system_error;
        return Outcome::done;
    }
    std::memcpy(buffer, frame.data(), frame.size());
    std::memset(buffer + frame.size(), 0, check_sequence_size); // the wires carry none, and nobody reads it
    uint32_t status =
        (descriptor->status & end_of_ring) | first_part | last_part | static_cast<uint32_t>(length);
    if (disturb_receiving) status |= disturb_receiving({buffer, frame.size()});
    if (get(plus_command) & plus_check_sums) {
        const Verdict verdict = judge({buffer, frame.size()});
        status |= static_cast<uint32_t>(verdict.protocol) << protocol_shift;
        if (verdict.header_failed) status |= ip_failed;
        if (verdict.payload_failed) status |= verdict.protocol == Verdict::tcp ? tcp_failed : udp_failed;
    }
    receive_.advance(descriptor->status);
    descriptor->status = status;
    status_ |= received;
    return Outcome::done;
}

} // namespace ethernet
