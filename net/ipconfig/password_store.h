#pragma once

// The administrator's password. It is a setting like others (`key_admin_password`), but lies encrypted in the data store, under a
// key that only this device can make again: whoever has the flash alone cannot read it.
//
// Beside it lies the password that the printer had at last, so that it can be told who has changed his.

#include "datastore/setting_facts.h"

#include <optional>
#include <string>

namespace vireo {

int eplPasswordSet(std::string_view text);   // 0, or -1
std::optional<std::string> eplPasswordGet(); // nothing when it cannot be read

std::optional<std::string> commonPassword(); // of card and printer, when they last agreed
int setCommonPassword(std::string_view text);

// For the setting's facts. A password that cannot be read is none that anybody could type; a new one, or none, replaces it.
int readPassword(void* context, void* value, Key key, int length, int index);
int writePassword(void* context, const void* value, Key key, int length, int index);

// Before and after the settings are created: what older firmware has saved in the clear moves into the store, and what comes back
// as empty clears nothing.
void restorePassword(bool begins);

inline constexpr Key key_encrypted_password = 0x90014012, key_password_seed = 0x90014011,
                     key_password_key = 0x10014013, key_common_password = 0x90014014;

} // namespace vireo
