#include "texts/setting_texts.h"

#include "datastore/setting_facts.h"
#include "texts/utf8.h"

#include <algorithm>

namespace vireo {

static bool isMacRoman(Key key) {
    const SettingFacts* facts = settingFacts(key);
    return facts && facts->in_mac_roman;
}

// Only what is no UTF-8 changes: a text that was cut within a character stays the same before it.
static std::string withoutLatin1(std::string_view kept) {
    std::string text;
    while (!kept.empty()) {
        size_t length = std::min<size_t>(kept.size(), 4); // of the longest character
        while (length > 0 && !isUtf8(kept.substr(0, length)))
            --length;
        text += length ? std::string(kept.substr(0, length))
                       : nlsConvertStringISO_8859_1ToUnicodeUTF8(kept.substr(0, 1));
        kept.remove_prefix(std::max<size_t>(length, 1));
    }
    return text;
}

std::string readableText(Key key, std::string kept) {
    if (isMacRoman(key)) return nlsConvertStringAppleMacRomanToUnicodeUTF8(kept);
    return isUtf8(kept) ? kept : withoutLatin1(kept);
}

std::string readableText(Key key) {
    return readableText(key, dmGetText(key));
}

std::optional<std::string> textToKeep(Key key, std::string_view text) {
    if (!isMacRoman(key)) return std::string(text);
    bool has_all = true;
    std::string kept = nlsConvertStringUnicodeUTF8ToLegacy(text, encoding_mac_roman, &has_all);
    return has_all && isUtf8(text) ? std::optional(std::move(kept)) : std::nullopt;
}

} // namespace vireo
