#pragma once

// The registers and descriptors of the board's own gigabit controller (UMAC), its bridge and its PHY, as driver and
// models see them.

#include <cstddef>
#include <cstdint>

namespace umac {

inline constexpr uint16_t pci_vendor = 0x5156; // the board maker's
inline constexpr uint16_t pci_device = 0x111E;

// ---------------------------------------------------------------------- the blocks, by offset in the device's window

inline constexpr uint32_t bridge_block = 0x0000; // base address 0
inline constexpr uint32_t asic_block = 0x1000;   // base address 1
inline constexpr uint32_t interrupt_block = asic_block + 0x1000, mac_block = asic_block + 0x3000;
inline constexpr uint32_t window_size = mac_block + 0x100;

// The bridge's first word has a bit for each interrupt it passed on, and takes it back when it is written.
inline constexpr uint32_t bridge_interrupt = bridge_block;

// --------------------------------------------------- registers of the controller, in its block; all 4 bytes wide

inline constexpr uint32_t configuration = 0x00;
inline constexpr uint32_t receive_control = 0x04;
inline constexpr uint32_t kick = 0x08; // any write: looks for work in both rings
inline constexpr uint32_t overflow_acknowledge = 0x0C;
inline constexpr uint32_t checksum_setup = 0x10;
inline constexpr uint32_t ring_sizes = 0x14;
inline constexpr uint32_t address_high = 0x18, address_middle = 0x1C, address_low = 0x20; // 16 bits each
inline constexpr uint32_t filter_high = 0x24, filter_low = 0x28;
inline constexpr uint32_t receive_state = 0x2C;
inline constexpr uint32_t interrupts = 0x30;
inline constexpr uint32_t channels = 0x44;
inline constexpr uint32_t receive_ring = 0x4C, transmit_ring = 0x50;
inline constexpr uint32_t timing = 0x54;
inline constexpr uint32_t pause_timing = 0x5C, pause_directions = 0x60;
inline constexpr uint32_t mii_command = 0x80, mii_data = 0x84;
inline constexpr uint32_t link_interrupt = 0x88;

// configuration
inline constexpr uint32_t full_duplex = 0x01, overflowed = 0x80, not_gigabit = 0x200, gigabit = 0x404,
                          media_bits = 0x605, receive_on = 0x800, transmit_on = 0x1000, promiscuous = 0x8000;

// checksum_setup: the sum of each received frame from this byte on, its check sequence included
inline constexpr uint32_t checksum_on = 0x100, checksum_start = 0xFF;

inline constexpr uint32_t receive_idle = 0x8000; // receive_state

// interrupts: each cause has its enable bit beside it. Causes go when they are written back.
inline constexpr uint32_t sent = 0x01, received = 0x04, receive_stalled = 0x10, all_causes = 0x15,
                          all_enables = 0x2A;

inline constexpr uint32_t channel_enable = 0x100, channel_hold = 0x400; // channels

inline constexpr uint32_t pause_on = 0x60200400, pause_receive = 2, pause_transmit = 1;

// mii_command: PHY and register number, and what to do. A write takes its data from `mii_data`.
inline constexpr int mii_phy_shift = 16;
inline constexpr uint32_t mii_number = 0x1F, mii_busy = 0x200, mii_start_read = 0x300, mii_start_write = 0x200,
                          mii_isolate = 0x8000;

// link_interrupt; reading it forgets the change
inline constexpr uint32_t link_down = 2, link_changed = 4, link_interrupt_on = 8;

// ---------------------------------------------------------------------------------------------------- descriptors

struct Descriptor {
    uint32_t buffer;
    uint16_t status;
    uint16_t length; // to send: the frame's; free for a frame: the buffer's; received: with the check sequence
    uint16_t checksum;
    uint16_t reserved[3];
};
static_assert(sizeof(Descriptor) == 16);

inline constexpr uint16_t owned_by_hardware = 0x8000;

// Received frames
inline constexpr uint16_t check_sequence_error = 0x2000, runt = 0x1000, fifo_overrun = 0x800,
                          other_error = 0x80,
                          receive_errors = check_sequence_error | runt | fifo_overrun | other_error;

// Sent frames
inline constexpr uint16_t excessive_collisions = 0x4000, deferred = 0x2000, single_collision = 0x1000,
                          multiple_collisions = 0x800, late_collision = 0x400, lost_carrier = 0x200,
                          collision_count = 0x1F;

} // namespace umac

// The PHY on the controller's MII bus. Registers 0 to 10 are those of IEEE 802.3, clause 22.
namespace phy {

inline constexpr int control = 0, status = 1, identifier_high = 2, identifier_low = 3, advertise = 4,
                     partner = 5, gigabit_control = 9, gigabit_status = 10;
inline constexpr int auxiliary_mode = 0x18; // of the 10/100 parts
inline constexpr int auxiliary_status = 0x19, interrupt_status = 0x1A, interrupt_mask = 0x1B, shadow = 0x1C,
                     test = 0x1F;

// control
inline constexpr uint16_t reset = 0x8000, loopback = 0x4000, speed_100 = 0x2000, negotiate = 0x1000,
                          renegotiate = 0x0200, full_duplex = 0x0100, speed_1000 = 0x0040;
// status
inline constexpr uint16_t link = 0x0004, negotiated = 0x0020;
// advertise, partner
inline constexpr uint16_t ability_10_half = 0x20, ability_10_full = 0x40, ability_100_half = 0x80,
                          ability_100_full = 0x100, ability_10_100 = 0x1E0, pause_symmetric = 0x400,
                          pause_asymmetric = 0x800;
// gigabit_control, gigabit_status
inline constexpr uint16_t manual_master_slave = 0x1000, be_master = 0x0800, ability_1000_full = 0x0200,
                          partner_1000_full = 0x0800;

// auxiliary_mode
inline constexpr uint16_t mode_full_duplex = 1, mode_speed_100 = 2;
// auxiliary_status
inline constexpr uint16_t status_link = 0x0004, status_pause_receive = 0x0002, status_pause_transmit = 0x0001;
// interrupt_mask: bits that are 0 let their interrupt through
inline constexpr uint16_t only_link_changes = 0xFFFD;

// shadow: a window on sixteen registers and more; the upper bits choose one
inline constexpr uint16_t shadow_write = 0x8000, shadow_choice = 0x7C00, shadow_data = 0x03FF;
inline constexpr uint16_t shadow_media = 0x2000, shadow_leds = 0x3400;
inline constexpr uint16_t media_half_duplex = 0x80, media_speed = 0x18, media_1000 = 0, media_100 = 0x08,
                          media_10 = 0x10;                                 // of shadow_media
inline constexpr uint16_t led_1 = 0x0F, led_1_on = 0x0F, led_1_off = 0x0E; // of shadow_leds

// Who it is: identifier, part and revision, as they lie across the two identifier registers
struct Identity {
    uint32_t identifier;
    uint8_t part, revision;
};
inline constexpr Identity bcm5081{0x50EF, 10, 1}, bcm5241{0x50EF, 3, 1}, bcm5220{0x1018, 0x1E, 4},
    bcm5220_other{0x1018, 0x21, 4}, bcm5220_older{0x0818, 0x0C, 1};

} // namespace phy
