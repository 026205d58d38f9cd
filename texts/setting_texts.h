#pragma once

// The texts of settings in UTF-8, as people read and write them. Most settings keep them so; some keep the characters of
// those who read the name on the network (`in_mac_roman` in datastore/setting_facts.h), and older management stations write
// Latin-1 into any.

#include "settings/key.h"

#include <optional>
#include <string>
#include <string_view>

namespace vireo {

std::string readableText(Key key, std::string kept);
std::string readableText(Key key); // of the present value

// As the setting keeps it. Nothing when it lacks one of the characters.
std::optional<std::string> textToKeep(Key key, std::string_view text);

} // namespace vireo
