#pragma once

// The device "/sfs": the flash file system as files. Three fixed images outside it appear there too:
// "/sfs/download/codeimage", "/sfs/download/shortstack" and "/sfs/security/storage". They are written by whole pages, in
// order, and opened by one task at a time.

namespace vireo {

inline constexpr int error_flash_driver = 0x03170001, error_flash_device = 0x03170002,
                     error_flash_image_open = 0x03170003, error_flash_image_missing = 0x03170004,
                     error_flash_image_alignment = 0x03170005, error_flash_no_image = 0x03170006;

// Requests beyond those of every device
inline constexpr int fio_rename = 10, fio_free_bytes = 30, fio_make_directory = 31, fio_remove_directory = 32,
                     fio_set_attribute = 35, fio_read_directory = 37, fio_status = 38, fio_truncate = 42,
                     fio_accept = 0xF0; // does nothing

int sfsInit();  // start-up only: mounts, and formats a blank flash or one of a newer firmware; 0, or -1
int eraseSFS(); // formats everything but the images

} // namespace vireo
