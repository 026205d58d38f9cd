#pragma once

// The RTL8139C+, a 10/100 Mbit/s controller with its own PHY, in C+ mode: it reads frames to send from a ring of
// descriptors in the card's memory, and writes received ones into another.
//
// It works whenever its driver touches a register, and then as far as it can. Frames that find no free descriptor wait in
// the jack; the chip looks for descriptors again when the next frame comes or the driver writes the interrupt mask.

#include "board/ethernet/jack.h"
#include "board/ethernet/rtl8139_registers.h"

#include <functional>

namespace ethernet {

class Rtl8139 final : public kernel::PciDevice {
public:
    explicit Rtl8139(int interrupt_vector);

    Jack jack{*this};

    // For tests: may spoil the bytes of a received frame on their way into the card's memory, and returns the error bits that
    // its descriptor gets; the same for sent frames.
    std::function<uint32_t(std::span<uint8_t>)> disturb_receiving;
    std::function<uint32_t()> disturb_sending;

    uint32_t readRegister(uint32_t offset, int width) override;
    void writeRegister(uint32_t offset, int width, uint32_t value) override;
    uint32_t readConfiguration(uint32_t offset, int width) override;
    void writeConfiguration(uint32_t offset, int width, uint32_t value) override;

private:
    struct Ring {
        uint32_t address = 0, next = 0;
        rtl8139::Descriptor* descriptor() const; // null: not in the card's memory
        void advance(uint32_t status) { next = status & rtl8139::end_of_ring ? 0 : next + 1; }
    };
    enum class Outcome { done, no_descriptor };

    uint8_t registers_[rtl8139::window_size] = {}, configuration_[0x40] = {};
    Ring transmit_, receive_;
    uint16_t status_ = 0;
    bool transmitting_ = false, loopback_ = false, link_ = true, stall_reported_ = false;

    template<class T>
    T get(rtl8139::Register<T> which) const {
        T value;
        std::memcpy(&value, registers_ + which, sizeof value);
        return value;
    }
    template<class T>
    void set(rtl8139::Register<T> which, uint32_t value) {
        std::memcpy(registers_ + which, &value, sizeof(T));
    }

    void run();
    void sendFrames();
    void receiveFrames();
    Outcome store(Frame frame);
    bool accepts(Frame frame) const;
    void reset();
    void applyCommand();
    void applyPhyControl();
    void refreshMedia();
    void raiseIfAllowed();
};

} // namespace ethernet
