#pragma once

// The two checksums that stored files and downloads carry.

#include <cstddef>
#include <cstdint>

namespace vireo {

// CRC-16/ARC. Records on flash start from 0, the EEPROM's length block from 1.
uint16_t crc16(const void* data, size_t length, uint16_t start = 0);

// The block checksum of firmware images, language packs and the secure storage. `crc` and `count` start at 0 and carry on
// from one piece to the next. A running step stands in for table index 0; it starts again whenever both are 0, so pieces
// of different checksums must not be mixed. Returns 1, and changes nothing, for a length of 0.
int crcbuf(const void* buffer, size_t length, uint32_t* crc, uint32_t* count);

} // namespace vireo
