#pragma once

// The languages that the device speaks, and the character sets that printers and older clients expect.

#include <cstdint>

namespace vireo {

// Those that code names; the others stand in the table.
enum LanguageId : int {
    language_printer = -2, // whatever the printer's panel speaks
    language_english = 0,
    language_french = 1,
    language_german = 2
};

enum Encoding : int {
    encoding_roman8 = 0,
    encoding_iso_8859_2 = 2,
    encoding_iso_8859_9 = 3,
    encoding_iso_8859_5 = 5,
    encoding_mac_roman = 6,
    encoding_iso_8859_1 = 0x7E,
    encoding_legacy = 0x7F, // the one that the language was written in before UTF-8
    encoding_utf8 = 0x80
};

struct Language {
    int id;
    const char* english_name;
    const char* code; // in the language partition; null: there is never a pack
    const char* native_name;
    int legacy_encoding;
};
inline constexpr Language nls_master_languages[] = {
    {18, "Czech", "czec", "Česky", encoding_iso_8859_2},
    {6, "Danish", "dani", "Dansk", encoding_roman8},
    {8, "Dutch", "dutc", "Nederlands", encoding_roman8},
    {0, "English", "engl", "English", encoding_roman8},
    {9, "Finnish", "finn", "Suomi", encoding_roman8},
    {1, "French", "fren", "Français", encoding_roman8},
    {2, "German", "germ", "Deutsch", encoding_roman8},
    {19, "Hungarian", "hung", "Magyar", encoding_iso_8859_2},
    {4, "Italian", "ital", "Italiano", encoding_roman8},
    {14, "Japanese", nullptr, "日本語", encoding_utf8},
    {20, "Korean", "kore", "한국어", encoding_utf8},
    {7, "Norwegian", "norw", "Norsk", encoding_roman8},
    {13, "Polish", "poli", "Polski", encoding_iso_8859_2},
    {11, "Portuguese", "port", "Português", encoding_roman8},
    {17, "Russian", "russ", "Русский", encoding_iso_8859_5},
    {16, "Simplified Chinese", "schi", "简体中文", encoding_utf8},
    {3, "Spanish", "span", "Español", encoding_roman8},
    {5, "Swedish", "swed", "Svenska", encoding_roman8},
    {15, "Traditional Chinese", "tchi", "繁體中文", encoding_utf8},
    {12, "Turkish", "turk", "Türkçe", encoding_iso_8859_9},
};

const Language* nlsCheckLanguageTable(int language); // null when it is not there

// The id for a language argument: the printer's for `language_printer`, English for an unknown one.
int resolveLanguage(int language);

// The character set that `encoding` means for texts in that language
int nlsResolveLegacyEncoding(int language, int encoding);

} // namespace vireo
