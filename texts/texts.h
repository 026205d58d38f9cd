#pragma once

// Every text that a person reads, by number and language. The table is texts/messages.txt; its names are in "texts/numbers.h":
//
//     page += nlsGetString(text_ready, language_german);                          // "Bereit"
//     panel = nlsGetMessage(text_jobs_left, language_printer, encoding_legacy, "3"); // fills in %1
//
// English is part of the image and needs no start. The others come from packs in the language partition, which are loaded when
// somebody asks for them, five at once; a text that a pack lacks, or one whose pack is damaged, is served in English. A number
// without a text is "", and named once in the log.

#include "settings/key.h"
#include "texts/language.h"
#include "texts/numbers.h"

#include <string>
#include <string_view>

namespace vireo {

// In the character set that is asked for.
std::string nlsGetString(int number, int language = language_english, int encoding = encoding_utf8);

// The same with "%1" and "%2" replaced.
std::string nlsGetMessage(int number, int language, int encoding, std::string_view text1,
                          std::string_view text2 = "");
std::string nlsGetIntMessage(int number, int language, int encoding, int number1, int number2 = 0);
std::string nlsGetCharMessage(int number, int language, int encoding, int message1, int message2 = 0);

// For whoever must not wait for another task that looks up a text, as when a task has failed. In UTF-8.
std::string nlsGetNonblockingString(int number, int language);

// ---------------------------------------------------------------------------------------------------- languages

// The message whose text is the name of each language in that language.
inline constexpr int text_native_name = 0x4F;

std::string nlsGetLanguageName(int language); // in English; "" for an unknown one

inline constexpr uint32_t status_english_only = 0x88;

// Which languages there are: 1 present, 2 absent.
inline constexpr Key cKeyPkgNlsStdEnglishOnly = 0x08320003, cKeyPkgNlsStdEFIGS = 0x08320004,
                     cKeyPkgNlsStdSetOf16 = 0x08320005, cKeyPkgNlsWebEnglishOnly = 0x08320006,
                     cKeyPkgNlsWebEFIGS = 0x08320007;

int nlsInit(); // start-up only: 0, also without the partition

// Before the partition is rewritten, only English is left (`reduce`); afterwards its languages are read anew.
void nlsSetLanguageSupport(bool reduce);
bool nlsFullLanguageSupport();

// ------------------------------------------------------------------------------------------------ states as texts

enum class StatusKind { off = 0, network = 1, unused = 2 };

std::string nlsGetIoCardStatus(StatusKind kind, uint32_t code, int language, int encoding = encoding_utf8);
std::string nlsGetErrorStatus(StatusKind kind, uint32_t code, int language, int encoding = encoding_utf8);

// A status code (datastore/status_list.h) as a line of exactly `width` bytes that starts with two spaces; "" for code 0.
std::string nlsGetErrorMsg(uint32_t code, int width, int language, int encoding = encoding_utf8);

uint32_t nlsConvertErrorCode(uint32_t code); // the number that is shown for it

} // namespace vireo
