#pragma once

// The secure storage's sector as bytes: tag, check word, seed of the storage key, then the items as encrypted records.

#include "datastore/flash/secure_data.h"
#include "datastore/flash/secure_storage_file.h"

#include <array>
#include <optional>
#include <string>

namespace vireo {

inline constexpr int secure_items = 5;
using SecureItems = std::array<std::string, secure_items>; // in the order of their tags, 1 to 5

using Seed = std::array<uint8_t, seed_size>;

// What is left beside these items.
int roomBeside(const SecureItems& items);

// Nothing when the items need more room than there is, or without a storage key.
std::optional<std::string> buildSector(const Seed& seed, const SecureItems& items);

enum class SectorState {
    good,   // items
    old,    // items in plain, from a firmware that had no seed
    blank,  // nothing was ever stored in it
    damaged // its items are lost
};
struct ParsedSector {
    SectorState state;
    bool has_seed = false; // also a damaged sector may still have the seed that settings are encrypted with
    Seed seed = {};
    SecureItems items;
};
ParsedSector parseSector(const std::string& sector);

} // namespace vireo
