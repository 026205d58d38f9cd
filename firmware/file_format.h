#pragma once

// A firmware file: a block of text that says what it is for, then the images. Each has a block with a header, its data filled up to
// whole blocks, and a block with its signature. The tool that writes such files and the card that reads them share this.

#include <cstddef>
#include <cstdint>

namespace vireo::firmware_file {

inline constexpr size_t block_size = 512;

// The first block, by offset. Other bytes mean nothing.
inline constexpr char mark[] = "@(#) QV", second_mark[] = "@(#) Download File";
inline constexpr size_t products_at = 8, products_length = 70; // the part numbers that the file is for
inline constexpr size_t second_mark_at = 80;
inline constexpr size_t date_at = 99, date_length = 8; // MM/DD/YY

enum ImageType : uint32_t {
    short_stack = 0x02, // the reduced program. It comes before the code image
    code_image = 0x04,  // the full one
    microcode = 0x08,   // for a radio in the printer's panel
    additional = 0x10,
    bios_image = 0x20,
    languages = 0x80
};

inline constexpr uint32_t marker = 0x01234567;
inline constexpr uint32_t recovery_flags = 2, recovery_mask = 3;

struct fl_pheader { // the first bytes of an image's header block; words are little-endian
    uint8_t reserved_1[16];
    uint32_t type;
    uint16_t hardware; // the card's id
    uint8_t reserved_2[6];
    uint32_t location; // kept with the image
    uint32_t length;   // of the data in bytes. With the marker it counts this block, too
    uint32_t reserved_3;
    uint32_t flags;
    uint32_t marker;          // this block belongs to what is signed and summed up
    uint32_t checksum;        // `crcbuf`; 0: none. It and the next only count with the marker
    uint32_t checksum_length; // how many bytes it covers
    uint8_t reserved_4[184];
};
static_assert(sizeof(fl_pheader) == 240);

// The signature block: this text, then the signature of the image's SHA-256 digest in Base64. The digest covers whole blocks.
inline constexpr char signature_mark[] = "Signature: ";
inline constexpr size_t largest_signature = 256; // RSA with 2048 bits

constexpr size_t blocksOf(size_t bytes) {
    return (bytes + block_size - 1) / block_size;
}

} // namespace vireo::firmware_file
