#pragma once

// Reads the small documents that the printer's server and ours exchange.

#include <functional>
#include <string>
#include <string_view>

namespace vireo {

class XmlAttributes {
public:
    explicit XmlAttributes(const char* const* pairs) : pairs_(pairs) {}
    const char* value(std::string_view name) const; // null when there is none

private:
    const char* const* pairs_;
};

struct XmlReader {
    std::function<void(std::string_view element, const XmlAttributes&)> begins;
    std::function<void(std::string_view element)> ends = nullptr;
    std::function<void(std::string_view text)> text = nullptr; // may come in pieces
    bool is_mostly_latin = false; // an encoding that we do not know is read as ISO 8859-1, not refused
};

bool readXml(std::string_view document, const XmlReader& reader); // false: not well formed, or a DOCTYPE
std::string escapeXml(std::string_view text);                     // for texts and attributes

} // namespace vireo
