#pragma once

// The languages beside English: compressed packs in the language partition.

#include "texts/pack_format.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace vireo {

// Copies bytes of the partition; false when it cannot.
using ReadPartition = std::function<bool(size_t offset, void* buffer, size_t count)>;

struct PackPlace {
    int language;
    size_t start, end; // of the compressed bytes in the partition
};

// What the partition's header lists, after the checksum was found right. Empty when something is wrong, which `problem` then
// tells in words.
std::vector<PackPlace> readPartitionHeader(const ReadPartition& read, std::string* problem);

// All texts of one language.
class LanguagePack {
public:
    // Null when it is damaged or incomplete.
    static std::unique_ptr<LanguagePack> load(const ReadPartition& read, const PackPlace& place);
    static std::unique_ptr<LanguagePack> parse(std::string inflated);

    const char* text(int number) const; // null when it has none; lives as long as the pack

private:
    std::string bytes_;
    std::vector<const char*> groups_[std::size(texts::groups)]; // empty for one that is absent
};

} // namespace vireo
