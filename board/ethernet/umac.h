#pragma once

// The board's own gigabit controller (UMAC) behind its PCI bridge, with a PHY on its MII bus. It reads frames to send from
// a ring of descriptors in the card's memory, writes received ones into another, and sums them up on the way.
//
// It works whenever its driver touches a register, and then as far as it can. Frames that find no free descriptor wait in
// the jack until the next kick.

#include "board/ethernet/jack.h"
#include "board/ethernet/phy.h"

#include <functional>

namespace ethernet {

class Umac final : public kernel::PciDevice {
public:
    static constexpr uint32_t phy_address = 1;

    explicit Umac(int interrupt_vector, const ::phy::Identity& phy_identity = ::phy::bcm5081);

    Jack jack{*this};
    Phy phy;

    // For tests: may spoil the bytes of a received frame on their way into the card's memory, and returns the error bits that
    // its descriptor gets; the same for sent frames.
    std::function<uint16_t(std::span<uint8_t>)> disturb_receiving;
    std::function<uint16_t()> disturb_sending;

    uint32_t readRegister(uint32_t offset, int width) override;
    void writeRegister(uint32_t offset, int width, uint32_t value) override;

private:
    struct Ring {
        uint32_t address = 0, next = 0, size = 4;
        umac::Descriptor* descriptor() const; // null: not in the card's memory
        void advance() { next = (next + 1) % size; }
    };

    uint32_t& word(uint32_t offset) { return words_[offset / 4]; }
    uint32_t& mac(uint32_t offset) { return word(umac::mac_block + offset); }
    uint32_t mac(uint32_t offset) const { return words_[(umac::mac_block + offset) / 4]; }
    void writeMac(uint32_t offset, uint32_t value);

    void run();
    void sendFrames();
    void receiveFrames();
    bool store(Frame frame); // false: no free descriptor
    bool accepts(Frame frame) const;
    void access(uint32_t mii_command);
    void raiseIfAllowed();

    uint32_t words_[umac::window_size / 4] = {};
    Ring transmit_, receive_;
    uint32_t causes_ = 0;
    bool stall_reported_ = false;
};

} // namespace ethernet
