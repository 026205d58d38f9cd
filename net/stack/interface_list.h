#pragma once

// The interfaces with their addresses, as lists that several services read; and two small helpers for texts.

#include "net/sockets/socket_address.h"

#include <cstddef>

namespace vireo {

inline constexpr int interface_name_length = 16;

// One for each address of an interface. What the pointers point to belongs to the record.
struct ifi_info {
    static constexpr int alias = 1; // a further address of the interface of the record before

    char ifi_name[interface_name_length] = "";
    uint32_t ifi_index = 0;
    uint8_t ifi_haddr[8] = {};
    uint16_t ifi_hlen = 0;
    uint32_t ifi_flags = 0; // as in net/drivers/end.h
    int16_t ifi_myflags = 0;
    sockaddr* ifi_addr = nullptr;
    sockaddr* ifi_brdaddr = nullptr;
    sockaddr* ifi_dstaddr = nullptr;
    sockaddr* ifi_netmask = nullptr;
    uint16_t ifi_prefixlen = 0; // IPv6 only, like what follows
    int32_t ifi_valid = 0;      // seconds left; -1 for ever
    int32_t ifi_preferred = 0;
    uint32_t ifi_v6flags = 0; // as in net/stack/interface.h
    ifi_info* ifi_next = nullptr;
};

inline constexpr int with_aliases = 0x1, without_loopback = 0x2;
ifi_info* get_ifi_info(int family, int options); // null when there is none, or no memory
void free_ifi_info(ifi_info* list);
int ifi_update_oth(ifi_info* record); // fills in the IPv6 details: 0 or -1

// The same as messages: each starts with its 16-bit length, a version and its type, and ends with the addresses
// that its mask names.
inline constexpr int message_interface = 14, message_address = 12;
inline constexpr int interface_message_header = 96, address_message_header = 20;
enum AddressSlot { slot_netmask = 2, slot_link = 4, slot_address = 5, slot_broadcast = 7, address_slots = 8 };
char* net_rt_iflist(int family, int flags, size_t* length); // `delete[]` it; null when there is no memory
void get_rtaddrs(int mask, sockaddr* first, sockaddr** slots);

// A duration as "1d0h0m0s", in a buffer that the next call overwrites.
const char* sec2str(uint32_t seconds);

// Whether the text is a numeric address, with or without a prefix length behind a slash. Fills in what is asked
// for; `*length` is the buffer's size and then the address's.
int inet_verify_addr(const char* text, sockaddr* address, int* length, int* prefix_length);

} // namespace vireo
