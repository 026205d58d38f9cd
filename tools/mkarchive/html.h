#pragma once

// As much of HTML as the page compiler needs: tags and their attributes, found in place.

#include "tools/mkarchive/archive_model.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace mkarchive {

struct Attribute {
    size_t start, end; // in the tag, with the blanks before it
    std::string_view name, value;
};

struct Tag {
    std::string_view name; // "/form" for an end tag
    std::vector<Attribute> attributes;
    size_t size = 0;

    const Attribute* attribute(std::string_view wanted) const;
    std::string value(std::string_view wanted) const; // empty when absent
};

bool isBlank(char c);
bool sameWord(std::string_view a, std::string_view b); // without regard to case
std::string lowered(std::string_view text);

// The tag at the front of `text`, or nothing when it is none. Directives may stand between its attributes.
std::optional<Tag> parseTag(std::string_view text);

// The characters behind the entities; nothing when one is not known.
std::optional<std::string> decodeEntities(std::string_view text);

} // namespace mkarchive
