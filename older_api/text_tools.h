#pragma once

// Putting texts together, for services that build their answers piece by piece.

#include <string>
#include <string_view>

namespace vireo {

void appendfmt(std::string& text, const char* format, ...) __attribute__((format(printf, 2, 3))); // any length

// appendquote(tag, " id=", name) appends ` id="..."`. Quotes inside the value stay: see below.
void appendquote(std::string& text, std::string_view prefix, std::string_view value);
void replaceDoubleQuotes(std::string& text); // by single ones

} // namespace vireo
