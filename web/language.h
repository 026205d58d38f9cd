#pragma once

// The languages of the pages. Addresses, cookies and the selector number them in a way of their own, from 0 to 18.

#include <string>
#include <string_view>

namespace vireo {

int ewaMapStrToLangID(int web_id);             // the language (texts/language.h), or -1
int ewaMapNLSLangID_To_EWLangID(int language); // 0 for one that the pages do not have
inline constexpr int most_web_languages = 19;

bool isEnglishOnly();
bool hasTexts(int language);                              // on this card, now
int languageFromHeader(std::string_view accept_language); // -1 when the card speaks none of them
std::string languageCode(int language);                   // for `lang`: "de"

} // namespace vireo
