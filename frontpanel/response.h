#pragma once

// The answer to one step through the menu: a line that describes an element, in the form that panels read, and what is to know of it.

#include <cstdint>
#include <string>
#include <string_view>

namespace vireo {

struct MenuResponse {
    std::string text;
    bool first = false, last = false; // of its page
    bool current = false;             // the value shown is the one that is stored
    bool error = false;
    bool visible = true;

    // As the name and the value alone, for small panels
    std::string name, value;
};

// An element for panels: id=0x10, label="Idle Timeout", type=uint32, value=270, ...
struct DDEString {
    uint32_t id = 0; // 0: none
    std::string label, type, value, help;
    bool visible = true, focus = false;

    std::string expand() const;
};

std::string quoted(std::string_view text);      // in double quotes
std::string quotedValue(std::string_view text); // the same, with single quotes for those within

// Takes "NAME=" and a number from the front of a request. False leaves the request as it was.
bool takeNumber(std::string_view& request, std::string_view name, uint32_t* value);

} // namespace vireo
