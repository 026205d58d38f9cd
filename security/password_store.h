#pragma once

// The administrator's password. It is a setting like others (`key_admin_password`), but lies encrypted in the data store, under a
// key that only this device can make again: whoever has the flash alone cannot read it.
//
// Beside it lies the password that the printer had at last, so that it can be told who has changed his.

#include "settings/key.h"

#include <optional>
#include <string>
#include <string_view>

namespace vireo {

int eplPasswordSet(std::string_view text);   // 0, or -1
std::optional<std::string> eplPasswordGet(); // nothing when it cannot be read

std::optional<std::string> commonPassword(); // of card and printer, when they last agreed
int setCommonPassword(std::string_view text);

int createPassword(); // start-up only: the settings. 0, or -1

inline constexpr Key key_encrypted_password = 0x90014012, key_password_seed = 0x90014011,
                     key_password_key = 0x10014013, key_common_password = 0x90014014;

} // namespace vireo
