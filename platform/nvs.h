#pragma once

// The device "/nvs": one file, "dm", on the EEPROM of boards that have one. This system's boards have none, so
// `nvsInit` fails there, and the settings are kept on flash.

#include <cstdint>

namespace vireo {

// How the EEPROM is reached: 0, or -1 on failure.
struct Eeprom {
    int (*init)();
    int (*read)(int offset, void* buffer, int count);
    int (*write)(int offset, const void* buffer, int count);
    int size; // bytes
};
extern const Eeprom board_eeprom;

int nvsInit(const Eeprom& eeprom = board_eeprom); // 0, or -1; may be called again when no file is open

// Requests of its own, besides those of every device (platform/io.h)
inline constexpr int nvs_free_bytes = 30, nvs_remove = 32, nvs_status = 38, nvs_truncate = 42;

struct NvsStatus { // what `nvs_status` fills
    const void* device;
    int inode, mode, size;
    uint8_t open_flags;
};
inline constexpr int nvs_regular_file = 0x8000, nvs_readable = 0x100, nvs_writable = 0x80;

} // namespace vireo
