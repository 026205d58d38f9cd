#pragma once

// What management stations hear of by themselves: traps and informs, and where they go.

#include "settings/setting.h"

namespace vireo {

enum TrapSource : uint32_t { trap_by_all = 0, trap_by_card = 1, trap_by_printer = 2, trap_by_printer_too = 3 };
inline constexpr Setting<TrapSource> key_trap_source{0x080A000B};
inline constexpr Setting<uint32_t> key_authentication_traps{0x880A000C}; // 1 on, 2 off
inline constexpr Setting<uint32_t> key_last_trap{0x080A000E};            // its specific code
inline constexpr Setting<uint32_t> key_test_trap{0x080A0010};            // written: sends a trap with this code
inline constexpr Setting<bool> key_printer_traps_ready{0x080A0019};

// Managers that registered themselves, and hosts by name
inline constexpr Setting<uint32_t> key_trap_destinations{0x880A000A}, key_trap_hosts{0x880A0034};
inline constexpr Key key_trap_destination_table = 0x900A0016, key_trap_host_table = 0x900A0035;
inline constexpr Setting<uint32_t> key_trap_filter_delay{0x880A000F}; // ticks in which a trap is sent once

// A row of the first table
inline constexpr int trap_rows = 3;
inline constexpr uint16_t trap_port = 162;
enum TrapAddressType : uint8_t { trap_row_free = 0, trap_to_ipv4 = 1, trap_to_ipx = 2 };

struct PrinterTrapId {
    uint32_t length = 0, arcs[8] = {}; // an object of the printer
};

struct TrapDestination {
    uint8_t type = trap_row_free, unused1[3] = {};
    uint32_t address = 0; // of IPX the network
    union {
        uint16_t port = 0; // 0: the usual one
        uint8_t node[6];   // the station's, of IPX
    };
    uint16_t ipx_socket = 0; // in network order
    uint8_t packet_type = 0, option = 0, unused2[2] = {};
    char community[33] = "";
    uint8_t version = 0;
    uint16_t interval = 2; // of informs, in seconds
    uint8_t retries = 3, unused4 = 0;
    uint16_t flags = 0;
    PrinterTrapId printer_traps[10];

    // The flags: a manager who registered for some traps of the printer hears only those, who was listed by somebody hears all.
    static constexpr uint16_t only_printer_traps = 1, all_traps = 2;
};
static_assert(sizeof(TrapDestination) == 420);
using TrapDestinationTable = TrapDestination[trap_rows];

// The table for any kind of address
inline constexpr Setting<uint32_t> key_inet_traps{0x880A0038};
inline constexpr Key key_inet_trap_table = 0x900A0039;
inline constexpr Setting<uint32_t> key_inet_test_trap{0x880A003A};
inline constexpr Setting<uint32_t> key_inet_filter_delay{0x880A003B};
inline constexpr Setting<uint32_t> key_inform_interval{0x880A003C},
    key_inform_retries{0x880A003D}; // seconds; times
enum NameOrder : uint32_t { ipv4_first = 1, ipv6_first = 2, both_families = 10 };
inline constexpr Setting<NameOrder> key_trap_name_order{0x880A003E};
inline constexpr Setting<uint32_t> key_trap_first_address_only{0x880A003F};
inline constexpr Setting<bool> key_trap_uses_dns_cache{0x880A0040};

} // namespace vireo
