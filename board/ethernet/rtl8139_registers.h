#pragma once

// The registers and descriptors of the RTL8139C+, as its driver and its model see them.

#include <cstddef>
#include <cstdint>

namespace rtl8139 {

inline constexpr uint16_t pci_vendor = 0x10EC, pci_device = 0x8139;
inline constexpr uint32_t window_size = 0x100;

// An offset in the window, and how wide the register is.
template<class T>
struct Register {
    uint32_t offset;
    constexpr operator uint32_t() const { return offset; }
};

inline constexpr uint32_t station_address = 0x00; // six bytes, which can be read one by one
inline constexpr Register<uint32_t> address_low{0x00}, address_high{0x04};     // and are written like this only
inline constexpr Register<uint32_t> multicast_low{0x08}, multicast_high{0x0C}; // a filter of 64 bits
inline constexpr Register<uint32_t> transmit_ring{0x20}, transmit_ring_high{0x24};
inline constexpr Register<uint8_t> command{0x37};
inline constexpr Register<uint16_t> interrupt_mask{0x3C},
    interrupt_status{0x3E}; // status bits go when written back
inline constexpr Register<uint32_t> transmit_config{0x40}, receive_config{0x44};
inline constexpr Register<uint32_t> missed_frames{0x4C}; // 24 bits; any write clears it
inline constexpr Register<uint8_t> config_lock{0x50};    // guards the config registers
inline constexpr Register<uint8_t> config_0{0x51}, config_1{0x52}, config_3{0x59}, config_5{0xD8};
inline constexpr Register<uint8_t> media_status{0x58}, mii{0x5A};
inline constexpr Register<uint16_t> phy_control{0x62}, phy_status{0x64}, phy_advertise{0x66}, phy_partner{0x68};
inline constexpr Register<uint16_t> cable_status{0x74};
inline constexpr Register<uint32_t> phy_tuning_1{0x78}, twister{0x7C};
inline constexpr Register<uint8_t> phy_tuning_2{0x80};
inline constexpr Register<uint8_t> transmit_poll{0xD9};
inline constexpr Register<uint16_t> largest_receive{0xDA};
inline constexpr Register<uint16_t> plus_command{0xE0}, interrupt_mitigation{0xE2};
inline constexpr Register<uint32_t> receive_ring{0xE4}, receive_ring_high{0xE8};
inline constexpr Register<uint8_t> early_transmit{0xEC};

// ----------------------------------------------------------------------------------------------------------- bits

// command
inline constexpr uint8_t command_transmit = 0x04, command_receive = 0x08, command_reset = 0x10;

// interrupt_mask, interrupt_status
inline constexpr uint16_t received = 0x01, receive_error = 0x02, transmitted = 0x04, transmit_error = 0x08,
                          receive_overflow = 0x10, link_changed = 0x20, fifo_overflow = 0x40,
                          cable_length_changed = 0x2000, time_out = 0x4000, system_error = 0x8000;

// transmit_config
inline constexpr uint32_t version_bits = 0x7E000000, version_c_plus = 0x74000000,
                          version_c_plus_later = 0x76000000, transmit_loopback = 0x00060000;

// receive_config
inline constexpr uint32_t accept_all = 0x01, accept_own = 0x02, accept_multicast = 0x04,
                          accept_broadcast = 0x08;

inline constexpr uint8_t config_unlocked = 0xC0;         // config_lock
inline constexpr uint8_t media_10_megabit = 0x08;        // media_status
inline constexpr uint8_t poll_normal_ring = 0x40;        // transmit_poll
inline constexpr uint16_t plus_check_sums = 0x20;        // plus_command
inline constexpr uint16_t cable_status_connected = 0x40; // cable_status

// The PHY's registers are those of IEEE 802.3, clause 22.
inline constexpr uint16_t phy_reset = 0x8000, phy_100_megabit = 0x2000, phy_negotiate = 0x1000,
                          phy_renegotiate = 0x0200, phy_full_duplex = 0x0100; // phy_control
inline constexpr uint16_t phy_link = 0x0004, phy_negotiated = 0x0020;         // phy_status
inline constexpr uint16_t ability_10_half = 0x20, ability_10_full = 0x40, ability_100_half = 0x80,
                          ability_100_full = 0x100, ability_ethernet = 0x01; // phy_advertise, phy_partner

// ---------------------------------------------------------------------------------------------------- descriptors

struct Descriptor {
    uint32_t status;
    uint32_t vlan; // not used
    uint32_t buffer;
    uint32_t buffer_high; // 0
};
static_assert(sizeof(Descriptor) == 16);

inline constexpr uint32_t owned_by_chip = 0x80000000, end_of_ring = 0x40000000, first_part = 0x20000000,
                          last_part = 0x10000000;

// Received frames. The length counts the check sequence.
inline constexpr uint32_t alignment_error = 1 << 27, overflow_error = 1 << 26, no_room_error = 1 << 25,
                          watchdog_error = 1 << 24, unknown_errors = 0x00F80000, runt = 1 << 19,
                          check_sequence_error = 1 << 18, received_length = 0x1FFF;
inline constexpr int verdict_shift = 13; // three bits: which check sum failed; then two for the protocol
inline constexpr uint32_t tcp_failed = 1 << 13, udp_failed = 1 << 14, ip_failed = 1 << 15;
inline constexpr int protocol_shift = 16; // 0 not IP, 1 TCP, 2 UDP, 3 other IP

// Sent frames.
inline constexpr uint32_t transmit_length = 0xFFFF;
inline constexpr uint32_t sent_with_error = 1 << 23, sent_deferred = 1 << 20;
inline constexpr int collisions_shift = 16;
inline constexpr uint32_t collisions_mask = 15;

} // namespace rtl8139
