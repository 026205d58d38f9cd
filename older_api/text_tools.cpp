#include "older_api/text_tools.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace vireo {

void appendfmt(std::string& text, const char* format, ...) {
    va_list arguments, again;
    va_start(arguments, format);
    va_copy(again, arguments);
    const int length = std::vsnprintf(nullptr, 0, format, arguments);
    if (length > 0) {
        const size_t start = text.size();
        text.resize(start + static_cast<size_t>(length));
        std::vsnprintf(&text[start], static_cast<size_t>(length) + 1, format, again);
    }
    va_end(again);
    va_end(arguments);
}

void appendquote(std::string& text, std::string_view prefix, std::string_view value) {
    text.append(prefix).append("\"").append(value).append("\"");
}

void replaceDoubleQuotes(std::string& text) {
    std::replace(text.begin(), text.end(), '"', '\'');
}

} // namespace vireo
