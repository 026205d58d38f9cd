#pragma once

// Writes firmware files (firmware/file_format.h), for the tool and for tests.

#include "firmware/file_format.h"

#include <string>
#include <string_view>

namespace vireo::firmware_file {

struct FileFacts {
    std::string products;  // part numbers, with blanks between
    uint16_t hardware = 0; // the cards' id
    std::string date;      // MM/DD/YY
};
std::string fileHeader(const FileFacts& facts);

// An image with its header and, with a private key (PEM), its signature. Throws std::runtime_error when the key is of no use.
std::string image(ImageType type, const FileFacts& facts, std::string_view data, const std::string& private_key,
                  uint32_t flags = 0);

} // namespace vireo::firmware_file
