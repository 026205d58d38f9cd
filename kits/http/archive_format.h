#pragma once

// The data block of a page archive, as tools/mkarchive writes it and the kit reads it. All numbers are
// big-endian; offsets count from the start of the block.

#include <cstddef>
#include <cstdint>

namespace http::format {

inline constexpr char magic[] = "EWda";
inline constexpr uint16_t version = 0x0202;

// Header.
inline constexpr size_t header_version = 4, header_length = 8, header_name = 12, header_date = 16,
                        header_date_850 = 20, header_first_node = 24, header_dictionary = 28,
                        header_modified = 32, header_size = 36;

// Document node.
inline constexpr size_t node_next = 0, node_path = 4, node_type = 8, node_flags = 9, node_fragment_count = 10,
                        node_fragments = 12, node_mime = 16, node_realm = 20, node_length = 24,
                        node_stored = 28, node_content = 32, node_size = 40;

enum class NodeType : uint8_t {
    document = 0x01,
    link = 0x05,        // its content is the path of another document
    form_target = 0x44, // its fragment offset leads to the form's number
    macro_document = 0x81
};

inline constexpr uint8_t flag_compressed = 1;

// Fragment record.
inline constexpr size_t fragment_position = 0, fragment_kind = 4, fragment_flags = 5, fragment_argument = 8,
                        fragment_size = 12;

enum class Kind : uint8_t {
    string = 1,
    include = 2,
    field = 3,
    list = 9,
    repeat_start = 10,
    repeat_end = 11,
    iteration_start = 18, // as long as its fragment is not null
    iteration_end = 19,
    form = 24, // the form's action; its fields follow
    condition_start = 26,
    condition_end = 27,
    cookie = 28 // sets the cookie of that number
};

inline constexpr uint8_t string_raw = 0x20;     // markup: inserted as it is
inline constexpr uint8_t string_script = 0x10;  // stands in a script's text
inline constexpr uint8_t in_row = 2;            // field of a repeated group: its name ends with the row
inline constexpr uint8_t field_content = 4;     // the field's text is the element's content, not an attribute
inline constexpr uint8_t repeated = 1;          // selects and repeats
inline constexpr uint8_t conditional = 2;       // conditions
inline constexpr uint8_t condition_else = 0x80; // shown when the condition that ended just before was not
inline constexpr uint8_t form_start = 0x40;

// Phrase dictionary: {u8 1, u8 code width, u16 phrases, u32 phrase bytes}, then for each phrase its offset's low
// byte, then its high bytes, then the lengths, then the phrases. Content is a stream of codes, each packed above
// the bits before it: below 256 a byte, from 256 on a phrase.
inline constexpr size_t dictionary_width = 1, dictionary_count = 2, dictionary_bytes = 4, dictionary_size = 8;
inline constexpr unsigned first_phrase_code = 256;

inline uint16_t read16(const uint8_t* at) {
    return static_cast<uint16_t>(at[0] << 8 | at[1]);
}
inline uint32_t read32(const uint8_t* at) {
    return static_cast<uint32_t>(at[0]) << 24 | static_cast<uint32_t>(at[1]) << 16 |
           static_cast<uint32_t>(at[2]) << 8 | at[3];
}

} // namespace http::format
