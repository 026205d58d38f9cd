#include "texts/setting_texts.h"

#include "datastore/setting_facts.h"
#include "texts/utf8.h"

namespace vireo {

static bool isMacRoman(Key key) {
    const SettingFacts* facts = settingFacts(key);
    return facts && facts->in_mac_roman;
}

std::string readableText(Key key, std::string kept) {
    return isMacRoman(key) ? nlsConvertStringAppleMacRomanToUnicodeUTF8(kept) : kept;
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
