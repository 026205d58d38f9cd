#pragma once

// The secure storage as the data store shows it. For its own files.

#include "security/secure_area.h"
#include "security/secure_storage.h"

namespace vireo {

bool createSecureStorageKeys();

// What the storage holds already, for the data store and those who follow the item's key.
void showChangedItem(SecureItem item, const std::string& value);

// What an older firmware kept among the settings. It is gone from there afterwards.
SecureItems takeLegacyItems();

} // namespace vireo
