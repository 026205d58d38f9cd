#pragma once

// Texts in UTF-8 by characters, and their way into the 8-bit character sets of printers and older clients and back.
//
// Broken sequences count as one character that reads as a space, so nothing here runs over the end of a text.

#include "texts/language.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace vireo {

bool isUtf8(std::string_view text); // without broken sequences

// One character of up to three bytes; returns how many it took, 0 at the end.
int nlsConvertUnicodeUTF8ToUnicodeUCS2(std::string_view text, uint16_t* code_point);
std::string nlsConvertUnicodeUCS2ToUnicodeUTF8(uint16_t code_point);

int nlsUtf8_CharCount(std::string_view text);

// In columns, on panels and printed pages: Chinese and Korean characters are two wide there. Control characters take none.
int pruiGetunicodeStrWidth(std::string_view text, int language = language_printer);

size_t nlsUtf8_CharOffset(std::string_view text, int characters); // in bytes; the end when the text is shorter

// All of these change the text in place.
void nlsUtf8_Truncate(std::string& text, int characters);
void utf8_byte_truncate(std::string& text, int bytes); // to whole characters that lie within the first bytes
int nlsUtf8_DeleteAtFront(std::string& text, int characters); // returns the bytes removed
// In place of as many characters, if it is not longer
void nlsUtf8_ReplaceAtFront(std::string& text, std::string_view beginning);

// A label and a value for a line of `width` characters. What is too long goes: the label's end, then the value's front, where
// `prefix` shows it.
void nlsUtf8_FixLabelAndValue(std::string& label, std::string& value, int width, std::string_view prefix);

// -------------------------------------------------------------------------------------------- 8-bit character sets

// 0, or -1 with "-" for a character that the set lacks. Encodings are those of texts/language.h.
int nlsConvertUnicodeUCS2ToLegacy(uint16_t code_point, char* byte, int encoding);

// `exact` (may be null) tells whether the set had every character. UTF-8, which newer printers take, stays as it is.
std::string nlsConvertStringUnicodeUTF8ToLegacy(std::string_view text, int encoding, bool* exact = nullptr);
std::string nlsConvertStringAppleMacRomanToUnicodeUTF8(std::string_view text);
std::string nlsConvertStringISO_8859_1ToUnicodeUTF8(std::string_view text);

} // namespace vireo
