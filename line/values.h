#pragma once

// Settings as people type and read them, inside a configuration session (datastore/tm.h). Telnet, the parameter file and the
// web forms all change and show values with these:
//
//     if (const int refusal = qvUtilSetStrValue(session, key_idle_timeout, "300")) return refused(refusal);
//
//     std::string shown;
//     if (qvUtilGetStrValue(session, key_idle_timeout, &shown) < 0) shown = "???";
//
// What a value's names and range are stands in its setting's facts (datastore/setting_facts.h). Here is what goes beyond: switches
// that are bits of another setting, or that others follow, and records that are typed as one word. What is shown can be typed
// again, and changes nothing then.

#include "datastore/tm.h"

#include <optional>
#include <string>
#include <string_view>

namespace vireo {

inline constexpr int value_overridden = 1; // read, but somebody of higher precedence has set it

// 0 when staged, or a refusal: tm_bad_value, tm_precedence and their kin.
int qvUtilSetStrValue(TmSession session, Key key, std::string_view text, int index = 0);

// 0 or `value_overridden` with the text that the session sees, or negative. Secrets are shown too: that is for callers to mind.
int qvUtilGetStrValue(TmSession session, Key key, std::string* text, int index = 0);

// What a typed word means; nothing for one that the setting does not know.
std::optional<uint32_t> typedWord(Key key, std::string_view text);

// The value itself, by its key's type. 0 or `value_overridden`, or negative; `length` gets what was read.
int tmGetValue(TmSession session, Key key, void* buffer, int size, int index = 0, int* length = nullptr);
int tmSetValue(TmSession session, Key key, const void* value, int length, int index = 0); // 0, or a refusal
inline int tmSetValue(TmSession session, Key key, uint32_t value, int index = 0) {
    return tmSetValue(session, key, &value, sizeof value, index);
}

const char* qvUtilStrErr(int status); // "OutOfRangeError"

} // namespace vireo
