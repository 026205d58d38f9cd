#pragma once

// Lists that also find their elements by a key: a number (sMapInt) or a text (sMapString). An element derives
// from sMapEntry, has one key for all the maps that it is in, and keeps it until it has left the last one.
//
// These take no lock (see older_api/locked_containers.h). `base_add` fails with null and one of these in
// `errno`.

#include "older_api/list.h"

#include <cstdint>
#include <optional>
#include <string_view>
#include <unordered_map>

namespace vireo {

inline constexpr int error_key_in_use = 228;  // another element has it
inline constexpr int error_key_differs = 229; // the element has another key already
inline constexpr int error_key_added = 230;   // the element is here already

class sMapEntry : public sListEntry {
public:
    explicit sMapEntry(int most_maps = 1) : sListEntry(most_maps) {}
    ~sMapEntry() override { remFromAllLists(); }

    // A key of either kind. Not to be changed while the element is in a map.
    void setMEKey(uint32_t key) { number_ = key; }
    void setMEKey(std::string_view key) { text_ = key; }
    uint32_t getMEKey() const { return number_.value_or(0); }
    const char* getMEText() const { return text_ ? text_->c_str() : ""; }
    int getMapCount() const { return map_count_; }

private:
    template<class Key>
    friend class sMap;
    std::optional<uint32_t> number_;
    std::optional<std::string> text_;
    int map_count_ = 0;
};

template<class Key>
class sMap : public sList {
public:
    explicit sMap(const char* name) : sList(name) {}
    ~sMap() override { remAllME(); }

    virtual sMapEntry* base_add(Key key, sMapEntry* entry);
    virtual sMapEntry* base_lookup(Key key); // null when there is none
    virtual bool removeKey(Key key);
    bool removeKey(sMapEntry* entry) { return this->base_remove(entry) != nullptr; }
    void remAllME();
    int getHashCount() const { return static_cast<int>(index_.size()); }

protected:
    void leaving(sListEntry* entry) override;

private:
    static std::optional<Key> keyOf(const sMapEntry& entry);
    std::unordered_map<Key, sMapEntry*> index_; // texts are the elements' own
};

using sMapInt = sMap<uint32_t>;

class sMapString : public sMap<std::string_view> {
public:
    using sMap::sMap;
    // The first element, in the order in which they were added, with whose key the text begins.
    sMapEntry* partial_lookup(std::string_view text) const;
};

} // namespace vireo
