#pragma once

// The documents of an installed archive, checked once and then read in place.

#include "kits/http/archive.h"
#include "kits/http/archive_format.h"

#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace http {

struct Fragment {
    uint32_t position;
    format::Kind kind;
    uint8_t flags;
    uint32_t argument;
};

struct Document {
    const __INTERNALARCHIVE* archive = nullptr;
    format::NodeType type{};
    bool compressed = false;
    uint32_t form = 0; // of a form target
    std::vector<Fragment> fragments;
    const char* mime = "";
    const char* realm = nullptr; // null: open to all
    const char* modified = "";   // RFC 1123 date
    std::string_view stored;     // the content as it lies in the archive
    size_t length = 0;           // of the expanded content
    const uint8_t* dictionary = nullptr;

    bool isStatic() const { return fragments.empty(); }
    const FormBinding& binding() const { return archive->forms[form]; }
    // The expanded content; `room` holds it when it must be unpacked.
    std::string_view content(std::string& room) const;
};

// The documents of an archive by their paths. Empty when the archive is damaged in any way: nothing that
// is read later needs another check.
std::unordered_map<std::string_view, Document> readArchive(const __INTERNALARCHIVE& archive);

// The texts that fragments refer to.
const char* archiveText(const __INTERNALARCHIVE& archive, uint32_t offset);

// Unpacks phrase codes; false when they do not give exactly `length` bytes.
bool expandPhrases(const uint8_t* dictionary, std::string_view stored, size_t length, std::string& out);

} // namespace http
