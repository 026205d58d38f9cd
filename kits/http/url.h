#pragma once

// Paths, queries and percent-encoding.

#include <optional>
#include <string>
#include <string_view>

namespace http {

// The one form of a path that hooks and archives compare: dots and double slashes resolved (never above the
// root), unreserved characters plain, all others that a path may not hold percent-encoded with upper-case digits.
// Nothing for a path that does not begin with "/", holds a control character, or has a broken percent sequence.
std::optional<std::string> normalisePath(std::string_view path);

// Broken percent sequences stay as they are.
std::string percentDecode(std::string_view text);
std::string formDecode(std::string_view text); // the same, and "+" is a blank

// Encodes what may not stand in a URL in a header line: control characters, blanks, quotes and brackets, and all
// bytes from 0x80 on.
std::string encodeForHeader(std::string_view url);

} // namespace http
