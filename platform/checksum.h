#pragma once

// The two checksums that stored files and downloads carry.

#include <cstddef>
#include <cstdint>

namespace vireo {

// CRC-16/ARC. Records on flash start from 0, the EEPROM's length block from 1.
uint16_t crc16(const void* data, size_t length, uint16_t start = 0);

// The block checksum of firmware images, language packs and the secure storage, as it goes from one piece to the next. Returns 1,
// and changes nothing, for a length of 0.
struct BlockChecksum {
    uint32_t value = 0;
    uint8_t step = 0; // stands in for table index 0, and counts on
};
int crcbuf(const void* buffer, size_t length, BlockChecksum* checksum);

} // namespace vireo
