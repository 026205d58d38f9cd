// In which language a reader gets the pages: as the address says, or a cookie, or the browser.

#include "web/language.h"

#include "datastore/dm.h"
#include "texts/texts.h"
#include "web/page_state.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <cstring>

namespace vireo {

using namespace http;

namespace {

constexpr struct {
    int web_id; // of the query, the cookie and the selector
    int language;
    std::string_view codes;
} languages[] = {
    {0, 0, "en eng"},     {1, 1, "fr fra fre fro frm"},
    {2, 4, "it ita"},     {3, 2, "de ge ger deu gmh goh"},
    {4, 3, "es esl spa"}, {5, 6, "da"},
    {6, 20, "ko kor"},    {7, 8, "nl"},
    {8, 9, "fi"},         {9, 7, "no"},
    {10, 13, "pl"},       {11, 17, "ru"},
    {12, 5, "sv"},        {13, 12, "tr"},
    {14, 11, "pt"},       {15, 18, "cs"},
    {16, 15, "zh-tw"},    {17, 16, "zh chi zho zh-cn zh-hk zh-sg zh-mu"},
    {18, 19, "hu"},
};

bool isListed(std::string_view codes, std::string_view code) {
    for (size_t at = 0; (at = codes.find(code, at)) != codes.npos; ++at) {
        const size_t end = at + code.size();
        if ((at == 0 || codes[at - 1] == ' ') && (end == codes.size() || codes[end] == ' ')) return true;
    }
    return false;
}

// "de-at" is German when nothing better is known.
int languageOf(std::string_view code) {
    for (;;) {
        for (const auto& each : languages)
            if (!code.empty() && isListed(each.codes, code))
                return hasTexts(each.language) ? each.language : -1;
        const size_t dash = code.rfind('-');
        if (dash == code.npos) return -1;
        code = code.substr(0, dash);
    }
}

int fromNumber(const char* text) {
    if (!text || !std::isdigit(static_cast<unsigned char>(*text))) return -1;
    return ewaMapStrToLangID(std::atoi(text));
}

int fromQuery(EwsContext* context) {
    char query[512];
    if (!ewsCGIQueryString(context, query, sizeof query)) return -1;
    for (const char* at = query; at; at = std::strchr(at, '&')) {
        at += *at == '&';
        if (std::strncmp(at, "Lang=", 5) == 0) return fromNumber(at + 5);
    }
    return -1;
}

} // namespace

// The card speaks more languages at its panel than on its pages. A whole sentence is never the same in two of them.
bool hasTexts(int language) {
    return language == language_english || (!isEnglishOnly() && nlsGetString(text_do_wait_for_jobs, language) !=
                                                                    nlsGetString(text_do_wait_for_jobs));
}

bool isEnglishOnly() {
    return dmGetUint32D(cKeyPkgNlsWebEnglishOnly, 0) == 1;
}

int ewaMapStrToLangID(int web_id) {
    for (const auto& each : languages)
        if (each.web_id == web_id) return each.language;
    return -1;
}

int ewaMapNLSLangID_To_EWLangID(int language) {
    for (const auto& each : languages)
        if (each.language == language) return each.web_id;
    return 0;
}

// The best of a list as "fr;q=0.7, de-AT, en;q=0.5". Of equals the first.
int languageFromHeader(std::string_view header) {
    int best = -1;
    double best_quality = 0;
    while (!header.empty()) {
        const size_t comma = std::min(header.find(','), header.size());
        std::string element;
        for (const char c : header.substr(0, comma))
            if (c != ' ' && c != '\t')
                element += static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
        header.remove_prefix(std::min(comma + 1, header.size()));
        const size_t end = std::min(element.find(';'), element.size());
        const size_t quality_at = element.find(";q=");
        const double quality = quality_at == element.npos ? 1 : std::atof(element.c_str() + quality_at + 3);
        const int language = quality > best_quality ? languageOf(element.substr(0, end)) : -1;
        if (language < 0) continue;
        best = language;
        best_quality = quality;
    }
    return best;
}

int ewaGetLang(EwsContext* context) {
    int& language = pageState(context).language;
    if (language >= 0) return language;
    if (isEnglishOnly()) return language = language_english;
    int chosen = fromQuery(context);
    if (chosen < 0) chosen = fromNumber(ewsContextCookieValue(context, "Lang"));
    if (chosen >= 0 && !hasTexts(chosen)) chosen = -1;
    const char* header = ewsContextAcceptLanguage(context);
    if (chosen < 0 && header) chosen = languageFromHeader(header);
    return language = std::max(chosen, 0);
}

std::string languageCode(int language) {
    for (const auto& each : languages)
        if (each.language == language) return std::string(each.codes.substr(0, each.codes.find(' ')));
    return "en";
}

} // namespace vireo
