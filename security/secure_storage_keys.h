#pragma once

// The secure storage as the data store shows it. For its own files.

#include "security/secure_area.h"

namespace vireo {

bool createSecureStorageKeys();

// What an older firmware kept among the settings. It is gone from there afterwards.
SecureItems takeLegacyItems();

} // namespace vireo
