#include "kits/http/url.h"

#include <cstring>
#include <vector>

namespace http {

namespace {

int hexDigit(char c) {
    if (c >= '0' && c <= '9') return c - '0';
    if (c >= 'a' && c <= 'f') return c - 'a' + 10;
    if (c >= 'A' && c <= 'F') return c - 'A' + 10;
    return -1;
}

// The byte that a percent sequence at the front of `text` stands for, or -1.
int encodedByte(std::string_view text) {
    if (text.size() < 3 || text[0] != '%') return -1;
    int high = hexDigit(text[1]), low = hexDigit(text[2]);
    return high < 0 || low < 0 ? -1 : high << 4 | low;
}

void appendEncoded(std::string& out, unsigned char byte) {
    static constexpr char digits[] = "0123456789ABCDEF";
    out += {'%', digits[byte >> 4], digits[byte & 15]};
}

bool isUnreserved(unsigned char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '.' ||
           c == '_' || c == '~';
}

bool isControl(unsigned char c) {
    return c < 0x20 || c == 0x7F;
}

std::string decode(std::string_view text, bool form) {
    std::string out;
    out.reserve(text.size());
    for (size_t i = 0; i < text.size(); ++i) {
        int byte = encodedByte(text.substr(i));
        if (byte >= 0) {
            out += static_cast<char>(byte);
            i += 2;
        } else {
            out += form && text[i] == '+' ? ' ' : text[i];
        }
    }
    return out;
}

std::string resolveDots(std::string path) {
    if (path.find("//") == path.npos && path.find("/.") == path.npos) return path;
    std::vector<std::string_view> segments;
    bool folder = false; // the path names a folder: it ends with "/"
    for (size_t at = 1; at <= path.size();) {
        size_t end = std::min(path.find('/', at), path.size());
        std::string_view segment = std::string_view(path).substr(at, end - at);
        at = end + 1;
        folder = segment.empty() || segment == "." || segment == "..";
        if (segment == ".." && !segments.empty()) segments.pop_back();
        if (!folder) segments.push_back(segment);
    }
    std::string out;
    for (std::string_view segment : segments)
        out.append("/").append(segment);
    if (folder || segments.empty()) out += '/';
    return out;
}

} // namespace

std::optional<std::string> normalisePath(std::string_view path) {
    if (path.empty() || path[0] != '/') return {};
    std::string plain;
    plain.reserve(path.size());
    for (size_t i = 0; i < path.size(); ++i) {
        auto c = static_cast<unsigned char>(path[i]);
        if (isControl(c)) return {};
        if (c == '%') {
            int byte = encodedByte(path.substr(i));
            if (byte < 0) return {};
            if (isUnreserved(static_cast<unsigned char>(byte)))
                plain += static_cast<char>(byte);
            else
                appendEncoded(plain, static_cast<unsigned char>(byte));
            i += 2;
        } else if (c == ' ' || c >= 0x80) {
            appendEncoded(plain, c);
        } else {
            plain += static_cast<char>(c);
        }
    }
    return resolveDots(std::move(plain));
}

std::string percentDecode(std::string_view text) {
    return decode(text, false);
}
std::string formDecode(std::string_view text) {
    return decode(text, true);
}

std::string encodeForHeader(std::string_view url) {
    std::string out;
    out.reserve(url.size());
    for (char c : url) {
        auto byte = static_cast<unsigned char>(c);
        if (byte <= ' ' || byte >= 0x7F || std::strchr("\"<>\\^`{|}", c))
            appendEncoded(out, byte);
        else
            out += c;
    }
    return out;
}

} // namespace http
