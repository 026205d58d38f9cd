#pragma once

// What the build makes of texts/messages.txt.

#include <cstdint>
#include <span>
#include <string_view>

namespace vireo {

struct EnglishText {
    uint16_t number;
    const char* text;
};
extern const std::span<const EnglishText> english_texts; // by number

extern const std::string_view language_partition; // as the factory writes it: the packs of all other languages

} // namespace vireo
