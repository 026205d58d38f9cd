#pragma once

// Numbers in bytes that come from a wire or a file, or go there, whatever their alignment. `Big` is the order of networks.
//
//     const uint16_t length = loadBig16(frame + 12);

#include <bit>
#include <cstdint>
#include <cstring>

namespace vireo {

static_assert(std::endian::native == std::endian::little, "the stored forms of words rely on it");

inline uint16_t loadLittle16(const void* at) {
    uint16_t value;
    std::memcpy(&value, at, sizeof value);
    return value;
}
inline uint32_t loadLittle32(const void* at) {
    uint32_t value;
    std::memcpy(&value, at, sizeof value);
    return value;
}
inline void storeLittle16(void* at, uint32_t value) {
    const auto narrow = static_cast<uint16_t>(value);
    std::memcpy(at, &narrow, sizeof narrow);
}
inline void storeLittle32(void* at, uint32_t value) {
    std::memcpy(at, &value, sizeof value);
}

constexpr uint16_t swap16(uint16_t value) {
    return __builtin_bswap16(value);
}
constexpr uint32_t swap32(uint32_t value) {
    return __builtin_bswap32(value);
}
inline uint16_t loadBig16(const void* at) {
    return swap16(loadLittle16(at));
}
inline uint32_t loadBig32(const void* at) {
    return swap32(loadLittle32(at));
}
inline void storeBig16(void* at, uint32_t value) {
    storeLittle16(at, swap16(static_cast<uint16_t>(value)));
}
inline void storeBig32(void* at, uint32_t value) {
    storeLittle32(at, swap32(value));
}

// IPv4 addresses are kept as words in network order: their first byte in memory is the first number of the dotted form.
constexpr uint32_t ipv4(uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
    return a | uint32_t{b} << 8 | uint32_t{c} << 16 | uint32_t{d} << 24;
}
constexpr uint32_t hostOrder(uint32_t network_order) { // for comparing with masks and ranges, and back
    return swap32(network_order);
}

} // namespace vireo
