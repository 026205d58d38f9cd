#include "board/ethernet/umac.h"

#include "board/ethernet/frame_checks.h"
#include "board/kernel/kernel.h"
#include "board/kernel/memory.h"

#include <algorithm>

namespace ethernet {

using namespace umac;

Umac::Umac(int interrupt_vector, const ::phy::Identity& phy_identity) : phy(phy_identity) {
    vendor = pci_vendor;
    device = pci_device;
    vector = interrupt_vector;
}

// ------------------------------------------------------------------------------------------------------ registers

uint32_t Umac::readRegister(uint32_t offset, int width) {
    if (offset + static_cast<uint32_t>(width) > window_size || offset % 4 || width != 4) return 0xFFFFFFFF;
    switch (offset) {
    case mac_block + interrupts:
        run();
        return (mac(interrupts) & all_enables) | causes_;
    case mac_block + receive_state:
        return mac(configuration) & receive_on ? 0 : receive_idle;
    case mac_block + link_interrupt: {
        run();
        const uint32_t value = word(offset);
        word(offset) &= ~umac::link_changed;
        return value;
    }
    default:
        return word(offset);
    }
}

void Umac::writeRegister(uint32_t offset, int width, uint32_t value) {
    if (offset + static_cast<uint32_t>(width) > window_size || offset % 4 || width != 4) return;
    if (offset == bridge_interrupt) {
        word(offset) &= ~value;
        raiseIfAllowed();
    } else if (offset >= mac_block) {
        writeMac(offset - mac_block, value);
    } else {
        word(offset) = value;
    }
}

void Umac::writeMac(uint32_t offset, uint32_t value) {
    switch (offset) {
    case configuration:
        mac(offset) = (value & ~overflowed) | (mac(offset) & overflowed);
        jack.listen(value & receive_on && !phy.loopsBack());
        break;
    case kick:
        break;
    case overflow_acknowledge:
        mac(configuration) &= ~overflowed;
        return;
    case interrupts:
        causes_ &= ~value;
        mac(offset) = value & all_enables;
        jack.answerCalls(value & all_enables);
        break;
    case link_interrupt:
        mac(offset) = (mac(offset) & ~link_interrupt_on) | (value & link_interrupt_on);
        break;
    case ring_sizes:
        receive_.size = ((value >> 16 & 0xFF) + 1) * 4;
        transmit_.size = ((value >> 24) + 1) * 4;
        return;
    case receive_ring:
        receive_.address = value;
        receive_.next = 0;
        return;
    case transmit_ring:
        transmit_.address = value;
        transmit_.next = 0;
        return;
    case mii_command:
        return access(value);
    default:
        mac(offset) = value;
        return;
    }
    run();
    raiseIfAllowed();
}

void Umac::access(uint32_t mii_command) {
    phy.isolate(mii_command & mii_isolate);
    mac(umac::mii_command) = mii_command & ~mii_busy;
    if (!(mii_command & mii_busy)) return;
    const bool is_there = (mii_command >> mii_phy_shift & mii_number) == phy_address;
    const int number = static_cast<int>(mii_command & mii_number);
    if ((mii_command & mii_start_read) == mii_start_read)
        mac(mii_data) = is_there ? phy.read(number) : 0xFFFF;
    else if (is_there)
        phy.write(number, static_cast<uint16_t>(mac(mii_data)));
}

void Umac::raiseIfAllowed() {
    const bool has_cause = causes_ << 1 & mac(interrupts);
    const bool link_calls = (mac(link_interrupt) & (link_interrupt_on | umac::link_changed)) ==
                            (link_interrupt_on | umac::link_changed);
    if (!has_cause && !link_calls) return;
    word(bridge_interrupt) |= 1;
    kernel::raiseInterrupt(vector);
}

// --------------------------------------------------------------------------------------------------------- frames

void Umac::run() {
    if (jack.answer()) stall_reported_ = false;
    phy.plug(jack.plugged());
    if (phy.takeChange()) mac(link_interrupt) |= umac::link_changed;
    mac(link_interrupt) = (mac(link_interrupt) & ~link_down) | (phy.isUp() ? 0 : link_down);
    if (jack.takeMissed()) mac(configuration) |= overflowed;
    receiveFrames();
    sendFrames();
}

Descriptor* Umac::Ring::descriptor() const {
    const uint32_t at = address + next * static_cast<uint32_t>(sizeof(Descriptor));
    return static_cast<Descriptor*>(kernel::cardMemory(at, sizeof(Descriptor)));
}

void Umac::sendFrames() {
    while (mac(configuration) & transmit_on) {
        Descriptor* descriptor = transmit_.descriptor();
        if (!descriptor || !(descriptor->status & owned_by_hardware)) return;
        const auto* bytes =
            static_cast<const uint8_t*>(kernel::cardMemory(descriptor->buffer, descriptor->length));
        const bool is_sound = bytes && descriptor->length >= header_size &&
                              descriptor->length <= largest_frame - check_sequence_size;
        const Frame frame = is_sound ? Frame{bytes, descriptor->length} : Frame{};
        uint16_t outcome = is_sound ? 0 : lost_carrier;
        if (is_sound && phy.loopsBack())
            store(frame);
        else if (is_sound && !phy.isUp())
            outcome = lost_carrier;
        else if (is_sound && !jack.send(frame))
            return; // the wire is busy and will call
        if (disturb_sending) outcome |= disturb_sending();
        descriptor->status = outcome;
        causes_ |= sent;
        transmit_.advance();
    }
}

void Umac::receiveFrames() {
    while (!jack.inbound().empty()) {
        const bool is_on = mac(configuration) & receive_on && phy.isUp() && !phy.loopsBack();
        if (is_on && !store(jack.inbound().front())) {
            if (!stall_reported_) causes_ |= receive_stalled;
            stall_reported_ = true;
            return;
        }
        jack.drop();
    }
}

bool Umac::accepts(Frame frame) const {
    if (mac(configuration) & promiscuous || isBroadcast(frame)) return true;
    if (isMulticast(frame)) {
        const uint32_t crc = addressHash(frame.data());
        uint32_t bit = 0;
        for (int i = 0; i < 6; ++i)
            bit = bit << 1 | (crc >> i & 1);
        return mac(bit < 32 ? filter_low : filter_high) >> bit % 32 & 1;
    }
    const uint32_t halves[] = {mac(address_high), mac(address_middle), mac(address_low)};
    for (size_t i = 0; i < 3; ++i)
        if (halves[i] != (uint32_t{frame[2 * i]} << 8 | frame[2 * i + 1])) return false;
    return true;
}

bool Umac::store(Frame frame) {
    if (!accepts(frame)) return true;
    Descriptor* descriptor = receive_.descriptor();
    if (!descriptor || !(descriptor->status & owned_by_hardware)) return false;

    const size_t length = frame.size() + check_sequence_size;
    auto* buffer = static_cast<uint8_t*>(kernel::cardMemory(descriptor->buffer, descriptor->length));
    if (!buffer || descriptor->length < length) return true;
    std::memcpy(buffer, frame.data(), frame.size());
    std::memset(buffer + frame.size(), 0x5A, check_sequence_size); // the wires carry none: any bytes will do
    uint16_t errors = length < smallest_frame + check_sequence_size ? runt : 0;
    if (disturb_receiving) errors |= disturb_receiving({buffer, frame.size()});

    const size_t sum_start = std::min<size_t>(mac(checksum_setup) & checksum_start, length);
    const bool sums = mac(checksum_setup) & checksum_on;
    descriptor->checksum = sums ? onesSum({buffer + sum_start, length - sum_start}) : 0;
    descriptor->length = static_cast<uint16_t>(length);
    descriptor->status = errors;
    causes_ |= received;
    receive_.advance();
    return true;
}

} // namespace ethernet
