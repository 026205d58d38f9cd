#include "texts/utf8.h"

#include <algorithm>

namespace vireo {

static bool continues(char byte) {
    return (byte & 0xC0) == 0x80;
}

bool isUtf8(std::string_view text) {
    for (size_t i = 0; i < text.size();) {
        const auto first = static_cast<uint8_t>(text[i]);
        const size_t length = first < 0x80                    ? 1
                              : first >= 0xC2 && first < 0xE0 ? 2
                              : first >= 0xE0 && first < 0xF0 ? 3
                              : first >= 0xF0 && first < 0xF5 ? 4
                                                              : 0;
        if (length == 0 || i + length > text.size() ||
            !std::ranges::all_of(text.substr(i + 1, length - 1), continues))
            return false;
        const auto second = length > 2 ? static_cast<uint8_t>(text[i + 1]) : uint8_t{0};
        const bool is_longer_than_needed = (first == 0xE0 && second < 0xA0) || (first == 0xF0 && second < 0x90);
        const bool is_no_character = (first == 0xED && second >= 0xA0) || (first == 0xF4 && second >= 0x90);
        if (is_longer_than_needed || is_no_character) return false;
        i += length;
    }
    return true;
}

int nlsConvertUnicodeUTF8ToUnicodeUCS2(std::string_view text, uint16_t* code_point) {
    constexpr uint16_t broken = ' ';
    *code_point = 0;
    if (text.empty() || text[0] == 0) return 0;
    const auto first = static_cast<uint8_t>(text[0]);
    size_t length = 1;
    if (first < 0x80) {
        *code_point = first;
        return 1;
    }
    const size_t wanted = (first & 0xE0) == 0xC0 ? 2 : (first & 0xF0) == 0xE0 ? 3 : 0;
    if (wanted == 0) {
        *code_point = broken;
        while (length < text.size() && continues(text[length]))
            ++length;
        return static_cast<int>(length);
    }
    unsigned value = first & (wanted == 2 ? 0x1F : 0x0F);
    for (; length < wanted; ++length) {
        if (length == text.size() || !continues(text[length])) {
            *code_point = broken;
            return static_cast<int>(length);
        }
        value = value << 6 | (text[length] & 0x3F);
    }
    *code_point = static_cast<uint16_t>(value);
    return static_cast<int>(length);
}

std::string nlsConvertUnicodeUCS2ToUnicodeUTF8(uint16_t code_point) {
    const auto byte = [](unsigned value) { return static_cast<char>(value); };
    if (code_point < 0x80) return {byte(code_point)};
    if (code_point < 0x800) return {byte(0xC0 | code_point >> 6), byte(0x80 | (code_point & 0x3F))};
    return {byte(0xE0 | code_point >> 12), byte(0x80 | (code_point >> 6 & 0x3F)),
            byte(0x80 | (code_point & 0x3F))};
}

size_t nlsUtf8_CharOffset(std::string_view text, int characters) {
    size_t offset = 0;
    uint16_t code_point;
    for (int length; characters > 0; --characters, offset += static_cast<size_t>(length))
        if ((length = nlsConvertUnicodeUTF8ToUnicodeUCS2(text.substr(offset), &code_point)) == 0) break;
    return offset;
}

int nlsUtf8_CharCount(std::string_view text) {
    int count = 0;
    uint16_t code_point;
    for (int length; (length = nlsConvertUnicodeUTF8ToUnicodeUCS2(text, &code_point)) > 0; ++count)
        text.remove_prefix(static_cast<size_t>(length));
    return count;
}

int pruiGetunicodeStrWidth(std::string_view text, int language) {
    constexpr int traditional_chinese = 15, simplified_chinese = 16, korean = 20;
    language = resolveLanguage(language);
    const bool double_width =
        language == traditional_chinese || language == simplified_chinese || language == korean;
    int columns = 0;
    uint16_t code_point;
    for (int length; (length = nlsConvertUnicodeUTF8ToUnicodeUCS2(text, &code_point)) > 0;
         text.remove_prefix(static_cast<size_t>(length)))
        if (code_point >= ' ') columns += code_point >= 0x80 && double_width ? 2 : 1;
    return columns;
}

void nlsUtf8_Truncate(std::string& text, int characters) {
    text.resize(nlsUtf8_CharOffset(text, characters));
}

void utf8_byte_truncate(std::string& text, int bytes) {
    const auto most = static_cast<size_t>(std::max(bytes, 0));
    if (text.size() <= most) return;
    size_t end = most;
    while (end > 0 && continues(text[end]))
        --end;
    text.resize(end);
}

int nlsUtf8_DeleteAtFront(std::string& text, int characters) {
    const size_t bytes = nlsUtf8_CharOffset(text, characters);
    text.erase(0, bytes);
    return static_cast<int>(bytes);
}

void nlsUtf8_ReplaceAtFront(std::string& text, std::string_view beginning) {
    const int characters = nlsUtf8_CharCount(beginning);
    const size_t bytes = nlsUtf8_CharOffset(text, characters);
    if (nlsUtf8_CharCount(text) >= characters && bytes >= beginning.size()) text.replace(0, bytes, beginning);
}

void nlsUtf8_FixLabelAndValue(std::string& label, std::string& value, int width, std::string_view prefix) {
    nlsUtf8_Truncate(label, width);
    const int room = std::max(width - nlsUtf8_CharCount(label) - 1, 0);
    const int surplus = nlsUtf8_CharCount(value) - room;
    if (surplus <= 0) return;
    nlsUtf8_DeleteAtFront(value, surplus);
    nlsUtf8_ReplaceAtFront(value, prefix);
}

} // namespace vireo
