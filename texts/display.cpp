#include "texts/display.h"

#include "texts/texts.h"
#include "texts/utf8.h"

#include <algorithm>

namespace vireo {

namespace {

struct Pair {
    int theirs, ours;
};

constexpr Pair nlsMapLoamLangIdToVireoLangId[] = {
    {0x0C, 16}, {0x0D, 15}, {0x0F, 18}, {0x10, 6},  {0x12, 8}, {0x14, 0},  {0x19, 9},  {0x1B, 1},
    {0x1E, 2},  {0x1F, 26}, {0x21, 22}, {0x23, 19}, {0x26, 4}, {0x27, 14}, {0x2D, 20}, {0x37, 7},
    {0x39, 13}, {0x3A, 11}, {0x3D, 17}, {0x45, 3},  {0x47, 5}, {0x4C, 21}, {0x4D, 12}};
constexpr Pair nlsMapLoamSymbolSetToVireoSymbolSet[] = {
    {1, encoding_iso_8859_1},          {2, encoding_iso_8859_2},     {5, encoding_iso_8859_5},
    {9, encoding_iso_8859_9},          {qv_legacy, encoding_legacy}, {qv_roman8, encoding_roman8},
    {qv_mac_roman, encoding_mac_roman}};

template<size_t size>
int ours(const Pair (&table)[size], int theirs, int otherwise) {
    for (const Pair& pair : table)
        if (pair.theirs == theirs) return pair.ours;
    return otherwise;
}
template<size_t size>
int theirs(const Pair (&table)[size], int ours, int otherwise) {
    for (const Pair& pair : table)
        if (pair.ours == ours) return pair.theirs;
    return otherwise;
}

} // namespace

int nlsMapConvertLanguageId(int language) {
    return ours(nlsMapLoamLangIdToVireoLangId, language, language_english);
}
int nls_arch_vireo_ConvertVireoLanguageId(int language) {
    return theirs(nlsMapLoamLangIdToVireoLangId, language, qv_english);
}
int nlsMapConvertSymbolId(int encoding) {
    return ours(nlsMapLoamSymbolSetToVireoSymbolSet, encoding, encoding_iso_8859_1);
}
int nls_arch_vireo_ConvertVireoSymbolSet(int encoding) {
    return theirs(nlsMapLoamSymbolSetToVireoSymbolSet, encoding, qv_iso_8859_1);
}

int qvNLSGetUtf8String(int number, int language, char* buffer, int size) {
    if (!buffer || size <= 0) return nls_null;
    std::string text = nlsGetString(
        number, language == qv_printer_language ? language_printer : nlsMapConvertLanguageId(language));
    utf8_byte_truncate(text, size - 1);
    buffer[text.copy(buffer, text.size())] = 0;
    return static_cast<int>(text.size());
}

int qvNLSEncodeString(const char* text, int encoding, int most, char* buffer) {
    constexpr int encodings = 15;
    if (buffer) *buffer = 0;
    if (!buffer || !text) return nls_null;
    if (encoding < 0 || encoding >= encodings || encoding == qv_legacy) return nls_bad_encoding;
    bool exact;
    const std::string converted =
        nlsConvertStringUnicodeUTF8ToLegacy(text, nlsMapConvertSymbolId(encoding), &exact);
    const size_t length = std::min(converted.size(), static_cast<size_t>(std::max(most, 0)));
    buffer[converted.copy(buffer, length)] = 0;
    return exact && length == converted.size() ? static_cast<int>(length) : -1;
}

} // namespace vireo
