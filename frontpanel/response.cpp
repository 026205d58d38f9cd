#include "frontpanel/response.h"

#include <algorithm>
#include <charconv>

namespace vireo {

std::string quoted(std::string_view text) {
    return "\"" + std::string(text) + "\"";
}

std::string quotedValue(std::string_view text) {
    std::string result = quoted(text);
    std::replace(result.begin() + 1, result.end() - 1, '"', '\'');
    return result;
}

bool takeNumber(std::string_view& request, std::string_view name, uint32_t* value) {
    if (!request.starts_with(name) || !request.substr(name.size()).starts_with('=')) return false;
    std::string_view digits = request.substr(name.size() + 1);
    const bool hexadecimal = digits.starts_with("0x") || digits.starts_with("0X");
    if (hexadecimal) digits.remove_prefix(2);
    const char* end = digits.data() + digits.size();
    const auto [next, error] = std::from_chars(digits.data(), end, *value, hexadecimal ? 16 : 10);
    if (error != std::errc()) return false;
    request = {next, size_t(end - next)};
    return true;
}

// A panel takes 252 characters. Where help would go beyond, it gets a shorter one.
std::string DDEString::expand() const {
    constexpr size_t longest = 252, room_for_help = 53;
    std::string text;
    if (id) {
        char number[16];
        *std::to_chars(number, number + sizeof number, id, 16).ptr = 0;
        text = std::string("id=0x") + number + ", ";
    }
    if (type == "lkup_sel") return text + value;
    text += "label=" + label + ", type=" + type;
    if (!value.empty()) text += ", " + value;
    text += std::string(", vis=") + (visible ? "1" : "0") + ", access=1";
    if (focus) text += ", focus=1";
    text += ",help=";
    return text + (text.size() + room_for_help < longest ? help : "Refer Orvane Guide");
}

} // namespace vireo
