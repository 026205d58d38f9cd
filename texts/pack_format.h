#pragma once

// The language partition as it lies on flash. A header of text lines says where the packs are; each pack is a zlib stream of
// UTF-8 texts, one after the other, each ended by a zero byte: a title, then for each group its start tag, all its texts by
// number, and its end tag.

#include <cstddef>
#include <cstdint>

namespace texts {

struct Group {
    const char *start_tag, *end_tag;
    uint16_t first, end; // message numbers; `end` is not one of them
    int count;           // texts in a pack: those from `end` on are never asked for
};
inline constexpr Group groups[] = {
    {"c1_nls_start_standard", "c1_nls_end_standard", 0x0000, 0x0191, 402},
    {"c1_nls_start_menus", "c1_nls_end_menus", 0x0708, 0x07A8, 161},
    {"c1_nls_start_errmsg", "c1_nls_end_errmsg", 0x07D0, 0x0877, 168},
    {"c1_nls_start_webgen", "c1_nls_end_webgen", 0x0BB8, 0x0F8F, 984},
    {"c1_nls_start_webnotes", "c1_nls_end_webnotes", 0x0FA0, 0x11A4, 517},
    {"c1_nls_start_webscan", "c1_nls_end_webscan", 0x1388, 0x13BF, 56},
    {"c1_nls_start_universal", "c1_nls_end_universal", 0x2000, 0x205A, 92},
    {"c1_nls_start_ddp", "c1_nls_end_ddp", 0x3000, 0x3001, 1},
    {"c1_nls_start_wirelessddp", "c1_nls_end_wirelessddp", 0x3300, 0x3301, 1},
    {"c1_nls_start_webhelp", "c1_nls_end_webhelp", 0x3100, 0x3101, 1},
};

constexpr const Group* groupOf(int number) { // null for a number that is no message's
    for (const Group& group : groups)
        if (number >= group.first && number < group.end) return &group;
    return nullptr;
}

inline constexpr size_t header_size = 1024; // bytes, with lines ended by CR LF
inline constexpr int most_packs = 20;
inline constexpr size_t largest_pack = 150000; // inflated
inline constexpr uint32_t magic_1 = 0x01234567, magic_2 = 0x89ABCDEF;
inline constexpr char version[] = "NLS 1.0";

} // namespace texts
