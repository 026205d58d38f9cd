#pragma once

// Requests that any IP socket takes with `ioctl`. Names of interfaces have their unit with them, as in
// "qvmac1".

#include "net/sockets/socket_address.h"
#include "net/stack/interface.h"

namespace vireo {

// The stack's switches. Argument: uint32_t*. The first two refuse values above 1, the others leave theirs as it
// was.
inline constexpr int stack_set_ipv4 = int(0xC0047378), stack_set_ipv6 = int(0xC0047385);
inline constexpr int stack_set_local_peers = int(0xC0047379); // 0 to 2, for the size of TCP segments
inline constexpr int stack_set_print_rule = int(0xC004737B);  // 1: one print connection at a time

struct RecordRequest {
    const char* name;
    InterfaceRecord* record;
};
inline constexpr int interface_get_record = int(0xC004737C); // 1 when there is such an interface, else 0

struct FlagsRequest {
    const char* name;
    uint32_t flags;
};
inline constexpr int interface_add_flags = int(0xC004737D); // fails with error_io for an unknown name

struct NamedValue {
    char name[interface_name_size] = "";
    uint32_t value = 0;
};
// 0: forgets what the neighbours' station addresses are and restarts the driver with a changed one of its own;
// other values: reads the driver's address again.
inline constexpr int interface_restart_address = int(0xC004697A);
// `end_open_port` and `end_close_port` (net/drivers/end.h) take the same argument.
inline constexpr int interface_get_flags = int(0xC0206911), interface_set_flags = int(0x80206910);

struct InterfaceRequest {
    char name[interface_name_size] = "";
    sockaddr_in address;
};
static_assert(sizeof(InterfaceRequest) == 32);
inline constexpr int interface_get_address = int(0xC0206921), interface_set_address = int(0x8020690C),
                     interface_delete_address = int(0x80206919);
inline constexpr int interface_get_mask = int(0xC0206925), interface_set_mask = int(0x80206916);
inline constexpr int interface_get_broadcast = int(0xC0206923), interface_set_broadcast = int(0x80206913);

struct Ipv6Request {
    char name[interface_name_size] = "";
    sockaddr_in6 address;
    uint32_t flags = 0;                           // as in net/stack/interface.h
    int64_t valid_until = 0, preferred_until = 0; // by the clock of the day; 0: for ever
};
inline constexpr int interface_get_ipv6_flags = int(0xC0206949), interface_get_ipv6_lifetimes = int(0xC0206951);

int ipControl(int request, intptr_t argument); // 0, a positive answer, or a negative error

} // namespace vireo
