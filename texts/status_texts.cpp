#include "texts/texts.h"
#include "texts/utf8.h"

#include <cstdio>
#include <iterator>

namespace vireo {

namespace {

constexpr uint32_t codes = 256, first_progress_code = 0xF0;

// Codes that are shown as another number
constexpr struct {
    uint8_t code, shown;
} shown_as[] = {{85, 86},   {86, 87},   {87, 92},   {88, 93},   {89, 97},   {90, 98},   {91, 99},
                {92, 85},   {93, 96},   {95, 106},  {96, 107},  {97, 95},   {98, 100},  {99, 105},
                {100, 102}, {101, 103}, {102, 104}, {103, 108}, {104, 88},  {105, 89},  {106, 90},
                {107, 101}, {108, 91},  {133, 136}, {134, 137}, {135, 133}, {136, 134}, {137, 135}};

// The messages of a range of codes follow each other, unless they share one.
constexpr struct {
    uint8_t first, last;
    uint16_t message;
    bool shared = false;
} code_messages[] = {
    {2, 2, 2084},
    {3, 3, 2073},
    {5, 5, 153},
    {7, 10, 2074},
    {12, 14, 2078},
    {16, 18, 2081},
    {19, 19, 2002},
    {20, 20, 60},
    {21, 22, 2003},
    {23, 28, 2006},
    {29, 29, 2016},
    {30, 35, 2012},
    {36, 63, 2019},
    {64, 83, 2048},
    {84, 84, 2069},
    {85, 86, 2071},
    {87, 88, 148},
    {89, 89, 155},
    {90, 90, 154},
    {91, 91, 157},
    {92, 92, 2070},
    {93, 93, 164},
    {94, 94, 151},
    {95, 95, 288},
    {96, 96, 2106},
    {97, 97, 152},
    {98, 98, 163},
    {99, 102, 269, true},
    {103, 103, 293},
    {104, 104, 2047},
    {105, 106, 2000},
    {107, 107, 2090},
    {131, 131, 2018},
    {132, 132, 150},
    {133, 133, 180},
    {134, 134, 291},
    {136, 136, 8280},
    {241, 241, 2005},
    {242, 244, 2068},
    {6, 6, text_authentication_failed},
    {11, 11, text_authenticating},
};

int messageOf(uint32_t code) {
    for (const auto& row : code_messages)
        if (code >= row.first && code <= row.last)
            return row.message + (row.shared ? 0 : static_cast<int>(code - row.first));
    return 0;
}

} // namespace

uint32_t nlsConvertErrorCode(uint32_t code) {
    for (const auto& row : shown_as)
        if (row.code == code) return row.shown;
    return code < codes ? code : 0;
}

std::string nlsGetIoCardStatus(StatusKind kind, uint32_t code, int language, int encoding) {
    const int text = kind == StatusKind::unused || code >= first_progress_code ? text_card_initializing
                     : code == 0                                               ? text_card_ready
                     : code == status_english_only                             ? text_card_english_only
                                                                               : text_card_not_ready;
    return nlsGetString(text, language, encoding);
}

std::string nlsGetErrorStatus(StatusKind kind, uint32_t code, int language, int encoding) {
    if (kind == StatusKind::unused) return nlsGetString(text_not_in_use, language, encoding);
    if (kind != StatusKind::network) return nlsGetString(text_disabled, language, encoding);
    if (code == 0) return nlsGetString(text_ready, language, encoding);
    if (code >= first_progress_code) return nlsGetString(text_initializing, language, encoding);
    char number[9];
    std::snprintf(number, sizeof number, "%02X", nlsConvertErrorCode(code));
    return number;
}

std::string nlsGetErrorMsg(uint32_t code, int width, int language, int encoding) {
    if (code == 0 || width <= 0) return "";
    std::string line = "  " + nlsGetString(messageOf(code), language, encoding);
    if (encoding == encoding_utf8) utf8_byte_truncate(line, width); // no half characters
    line.resize(static_cast<size_t>(width), ' ');
    return line;
}

} // namespace vireo
