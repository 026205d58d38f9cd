#pragma once

// What the data store shows of the network port: its state, counters, media settings and addresses. The values come from
// the loaded driver; before there is one they read 0. The port's MAC address, restart counter and name are in
// settings/system.h.

#include "settings/system.h"

namespace vireo {

// What the driver says. Services over IP follow `key_interface_state`.
enum MacState : uint32_t {
    mac_absent = 0,
    mac_loading = 1,
    mac_loaded = 2,
    mac_open = 6,   // the link is up, and all traffic passes
    mac_closed = 8, // also while the driver restarts
    mac_guarded = 9 // the link is up, but only authentication frames pass
};
inline constexpr Key key_port_driver_state = 0x080C0004;

inline constexpr Key key_port_count = 0x080C0000;
inline constexpr Key key_port_type = 0x080C0001;              // 3 Ethernet, 12 wireless
inline constexpr Key key_port_mac_configuration = 0x080C0005; // 1 when the driver runs
inline constexpr Key key_port_warning = 0x080C0006;           // status warning code: 14 link down
inline constexpr Key key_port_factory_address = 0x100C0007;
inline constexpr Key key_port_phy_part = 0x080C0008;
inline constexpr Key key_port_driver = 0x080C000A; // handle of the driver's control record

inline constexpr Key key_port_mau_type = 0x080C0100;      // a MauType
inline constexpr Key key_port_jack_type = 0x080C0101;     // 2: RJ-45
inline constexpr Key key_port_configuration = 0x080C0102; // a PortConfiguration

// Received
inline constexpr Key key_port_in_octets = 0x080C0200;
inline constexpr Key key_port_in_packets = 0x080C0201;
inline constexpr Key key_port_in_unicasts = 0x080C0202;
inline constexpr Key key_port_in_non_unicasts = 0x080C0203;
inline constexpr Key key_port_in_errors = 0x080C0204;
inline constexpr Key key_port_in_crc_errors = 0x080C0205;
inline constexpr Key key_port_in_alignment_errors = 0x080C0206;
inline constexpr Key key_port_in_missed = 0x080C0207;
inline constexpr Key key_port_in_length_errors = 0x080C0208;
inline constexpr Key key_port_in_overruns = 0x080C0209;
inline constexpr Key key_port_in_framing_errors = 0x080C020A; // the alignment errors again
inline constexpr Key key_port_in_no_heartbeat = 0x080C020B;   // always 0, like the next
inline constexpr Key key_port_in_dribble_bits = 0x080C020C;
inline constexpr Key key_port_in_unknown_protocols = 0x080C020D;

// Sent
inline constexpr Key key_port_out_octets = 0x080C0300;
inline constexpr Key key_port_out_packets = 0x080C0301;
inline constexpr Key key_port_out_unicasts = 0x080C0302;
inline constexpr Key key_port_out_non_unicasts = 0x080C0303;
inline constexpr Key key_port_out_errors = 0x080C0304;
inline constexpr Key key_port_out_deferred = 0x080C0305;
inline constexpr Key key_port_out_collisions = 0x080C0306;
inline constexpr Key key_port_out_one_collision = 0x080C0307;
inline constexpr Key key_port_out_more_collisions = 0x080C0308;
inline constexpr Key key_port_out_max_collisions = 0x080C0309; // the collisions again
inline constexpr Key key_port_out_late_collisions = 0x080C030A;
inline constexpr Key key_port_out_infinite_deferrals = 0x080C030B; // the deferred ones again
inline constexpr Key key_port_out_underruns = 0x080C030C;
inline constexpr Key key_port_out_lost_carrier = 0x080C030D;
inline constexpr Key key_port_out_no_resources = 0x080C030E;

inline constexpr Key key_port_negotiates = 0x080C0500; // 1 automatic media settings, 2 manual ones
inline constexpr Key key_port_loopback = 0x480C0501;   // written 1: frames come back until the next restart

inline constexpr Key key_port_multicast_table = 0x100C0704; // the first eight addresses that it listens to
inline constexpr Key key_port_multicast_count = 0x080C0702;

// Media settings. Writing one queues the change; the link goes down for a moment.
inline constexpr Key key_port_auto_negotiation = 0x880C0A01; // 1 on
inline constexpr Key key_port_speed = 0x880C0A02;            // 0 10 Mbit/s, 1 100 Mbit/s
inline constexpr Key key_port_duplex = 0x880C0A03;           // 1 full
inline constexpr Key key_port_link_setting = 0x880C0A05;     // a LinkSetting; sets the three above

enum LinkSetting : uint32_t { link_automatic = 1, link_10_full, link_10_half, link_100_full, link_100_half };

} // namespace vireo
