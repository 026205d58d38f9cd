#pragma once

// The attributes that IPP requests may name, as RFC 8011 defines them. Not all of them are answered.

#include <cstdint>
#include <string_view>

namespace vireo::ipp {

enum Tag : uint8_t {
    operation_group = 0x01,
    job_group = 0x02,
    end_of_attributes = 0x03,
    printer_group = 0x04,
    unsupported_group = 0x05,
    first_unknown_group = 0x06,

    unsupported = 0x10,
    no_value = 0x13,
    first_value = 0x20, // below it the tag says why there is none
    integer = 0x21,
    boolean = 0x22,
    enumeration = 0x23,
    date_time = 0x31,
    resolution = 0x32,
    range = 0x33,
    text_with_language = 0x35,
    name_with_language = 0x36,
    text = 0x41,
    name = 0x42,
    keyword = 0x44,
    uri = 0x45,
    uri_scheme = 0x46,
    charset = 0x47,
    natural_language = 0x48,
    media_type = 0x49
};

enum Groups : uint8_t {
    operation = 0x01,
    job_template = 0x02,
    template_default = 0x04,
    template_supported = 0x08,
    job_description = 0x10,
    printer_description = 0x20,
    group_keyword = 0x30 // asks for all attributes of a group
};

struct Attribute {
    std::string_view name;
    uint8_t groups;
    Tag tag;
    uint16_t most; // bytes of a value
};
inline constexpr int attribute_count = 127;
extern const Attribute ippAttribTbl[attribute_count];

// Null for an unknown one. Two names belong to an operation and to a job: the groups say which is meant.
const Attribute* ipp_Lookup_Attrib(std::string_view name, unsigned preferred_groups);

} // namespace vireo::ipp
