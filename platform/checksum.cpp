#include "platform/checksum.h"

#include <array>

namespace vireo {

namespace {

constexpr std::array<uint32_t, 256> reflectedTable(uint32_t polynomial) {
    std::array<uint32_t, 256> table{};
    for (uint32_t i = 0; i < 256; ++i) {
        uint32_t value = i;
        for (int bit = 0; bit < 8; ++bit)
            value = value >> 1 ^ (value & 1 ? polynomial : 0);
        table[i] = value;
    }
    return table;
}

constexpr auto crc16_table = reflectedTable(0xA001);

// As in the common CRC-32, but for entry 0.
constexpr auto crctab = [] {
    auto table = reflectedTable(0xEDB88320);
    table[0] = 0x7FFFFFFF;
    return table;
}();

} // namespace

uint16_t crc16(const void* data, size_t length, uint16_t start) {
    uint32_t crc = start;
    for (const auto* byte = static_cast<const uint8_t*>(data); length > 0; ++byte, --length)
        crc = crc >> 8 ^ crc16_table[(crc ^ *byte) & 0xFF];
    return static_cast<uint16_t>(crc);
}

int crcbuf(const void* buffer, size_t length, BlockChecksum* checksum) {
    if (length == 0) return 1;
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    uint32_t value = checksum->value;
    for (size_t i = 0; i < length; ++i) {
        uint32_t index = value >> 24 ^ bytes[i];
        if (index == 0) index = checksum->step++;
        value = value << 8 ^ crctab[index];
    }
    checksum->value = value;
    return 0;
}

} // namespace vireo
