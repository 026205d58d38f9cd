#pragma once

// The texts as services ask for them that are written against the platform API, with its numbers for languages and character
// sets.

#include <string>

namespace vireo {

enum qvLanguage_t : int { qv_printer_language = -2, qv_english = 0x14, qv_french = 0x1B, qv_german = 0x1E };
enum qvEncode_t : int { qv_iso_8859_1 = 1, qv_legacy = 0x0A, qv_roman8 = 0x0B, qv_mac_roman = 0x0C };

inline constexpr int nls_bad_encoding = int(0x90000008), nls_null = int(0x90000009);

// In UTF-8, cut at a whole character to what fits `size` with its terminator. The length, or nls_null.
int qvNLSGetUtf8String(int number, int language, char* buffer, int size);

// At most `most` bytes and a terminator in the character set. The length, nls_bad_encoding, nls_null, or -1 when a character has no
// equivalent or the rest found no room.
int qvNLSEncodeString(const char* text, int encoding, int most, char* buffer);

// Their numbers as the card's own (texts/language.h) and back. An unknown language is English, an unknown character set ISO 8859-1.
int nlsMapConvertLanguageId(int language);
int nls_arch_vireo_ConvertVireoLanguageId(int language);
int nlsMapConvertSymbolId(int encoding);
int nls_arch_vireo_ConvertVireoSymbolSet(int encoding);

} // namespace vireo
