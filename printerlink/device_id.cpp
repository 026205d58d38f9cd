#include "printerlink/device_id.h"

#include "datastore/dm.h"
#include "settings/printer.h"

#include <charconv>
#include <cstring>
#include <string>
#include <string_view>

namespace vireo {

namespace {

constexpr int longest_id = 1024;
constexpr size_t longest_model = 39;
constexpr char blanks[] = " \t\r\n\v\f";

constexpr uint32_t bit_pcl = 1, bit_no_pcl = 2, bit_postscript = 4, bit_plotter = 8, bit_lidil = 0x10;

std::string_view withoutLeading(std::string_view text) {
    text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
    return text;
}

std::string_view withoutTrailing(std::string_view text) {
    return text.substr(0, text.find_last_not_of(blanks) + 1);
}

// Calls `visit` for each part between the separators.
template<class Visit>
void split(std::string_view text, const char* separators, Visit visit) {
    for (;;) {
        const size_t end = text.find_first_of(separators);
        visit(text.substr(0, end));
        if (end == text.npos) return;
        text.remove_prefix(end + 1);
    }
}

std::string stored(int port) {
    char text[longest_id];
    return deviceIdGet(port, text, sizeof text) < 0 ? std::string() : std::string(text);
}

int report(DeviceIdCallback callback, int port, std::string_view token, void* context) {
    return callback ? callback(port, std::string(token).c_str(), context) : 1;
}

} // namespace

void iioParseDeviceId(const char* text) {
    static uint32_t languages = 0;
    const std::string_view id = text;
    auto names = [&](const char* language) { return id.find(language) != id.npos; };
    const bool speaks_pcl = names("PCL") && !names("DW-PCL");
    dmSetUint32(key_speaks_pjl, names("PJL"));
    dmSetUint32(key_speaks_postscript, names("POSTSCRIPT"));
    dmSetUint32(key_speaks_plotter_language, names("QV-GL/2"));
    dmSetUint32(key_speaks_pcl, speaks_pcl);
    languages |= speaks_pcl ? bit_pcl : bit_no_pcl;
    if (names("POSTSCRIPT")) languages |= bit_postscript;
    if (names("QV-GL/2")) languages |= bit_plotter;
    if (names("LIDIL")) languages |= bit_lidil;
    dmSetUint32(key_languages, languages);

    for (std::string_view key : {"MODEL:", "MDL:"}) {
        const size_t at = id.find(key);
        if (at == id.npos) continue;
        std::string_view model = id.substr(at + key.size());
        model = model.substr(0, std::min(model.find(';'), longest_model));
        dmSetString(key_printer_model, std::string(model).c_str());
        return;
    }
}

int deviceIdGet(int port, char* buffer, int size) {
    return dmGetString(key_device_id, buffer, size, port) < 0 ? -1 : 0;
}

int deviceIdGetField(int port, const char* key, char* value, int size) {
    int result = -1;
    split(stored(port), ";", [&](std::string_view field) {
        const size_t colon = field.find(':');
        if (result == 0 || colon == field.npos || size <= 0) return;
        if (withoutTrailing(withoutLeading(field.substr(0, colon))) != key) return;
        const size_t length = field.copy(value, size_t(size) - 1, colon + 1);
        value[length] = 0;
        result = 0;
    });
    return result;
}

int deviceIdGetEitherField(int port, const char* key, const char* other_key, char* value, int size) {
    return deviceIdGetField(port, key, value, size) == 0 ? 0 : deviceIdGetField(port, other_key, value, size);
}

int deviceIdGetManufacturer(int port, char* value, int size) {
    return deviceIdGetEitherField(port, "MFG", "MANUFACTURER", value, size);
}

int deviceIdGetModel(int port, char* value, int size) {
    return deviceIdGetEitherField(port, "MDL", "MODEL", value, size);
}

int deviceIdEnumerateTokens(int port, DeviceIdCallback callback, void* context) {
    int sum = 0;
    split(stored(port), ":,;", [&](std::string_view token) {
        token = withoutLeading(token);
        if (!token.empty()) sum += report(callback, port, token, context);
    });
    return sum;
}

int deviceIdEnumerateKeys(int port, DeviceIdCallback callback, void* context) {
    int sum = 0;
    split(stored(port), ";", [&](std::string_view field) {
        const size_t colon = field.find(':');
        const std::string_view key = withoutLeading(field.substr(0, colon));
        if (colon != field.npos && !key.empty()) sum += report(callback, port, key, context);
    });
    return sum;
}

int deviceIdCountToken(int port, const char* token) {
    auto matches = [](int, const char* own, void* wanted) {
        return int(deviceIdWildcardStrcmp(own, static_cast<const char*>(wanted), 0) == 0);
    };
    return deviceIdEnumerateTokens(port, matches, const_cast<char*>(token));
}

int deviceIdWildcardStrcmp(const char* pattern, const char* text, int length) {
    const std::string_view wanted = pattern,
                           given(text, length ? strnlen(text, size_t(length)) : std::strlen(text));
    if (wanted.ends_with('*')) return !given.starts_with(wanted.substr(0, wanted.size() - 1));
    return wanted != given;
}

int deviceIdParseHex(const char** text, uint32_t* value) {
    const char* end = *text + std::strlen(*text);
    auto [next, error] = std::from_chars(*text, end, *value, 16);
    if (error != std::errc()) return -1;
    *text = next;
    return 0;
}

} // namespace vireo
