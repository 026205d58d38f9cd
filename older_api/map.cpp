#include "older_api/map.h"

#include "platform/errors.h"

namespace vireo {

template<>
std::optional<uint32_t> sMap<uint32_t>::keyOf(const sMapEntry& entry) {
    return entry.number_;
}
template<>
std::optional<std::string_view> sMap<std::string_view>::keyOf(const sMapEntry& entry) {
    return entry.text_;
}

template<class Key>
sMapEntry* sMap<Key>::base_add(Key key, sMapEntry* entry) {
    if (!entry) return nullptr;
    if (keyOf(*entry).value_or(key) != key) return fail(error_key_differs, nullptr);
    if (const auto found = index_.find(key); found != index_.end())
        return fail(found->second == entry ? error_key_added : error_key_in_use, nullptr);
    if (!sList::base_addTail(entry)) return nullptr;
    if (!keyOf(*entry)) entry->setMEKey(key);
    index_[*keyOf(*entry)] = entry;
    ++entry->map_count_;
    return entry;
}

template<class Key>
sMapEntry* sMap<Key>::base_lookup(Key key) {
    const auto found = index_.find(key);
    return found == index_.end() ? nullptr : found->second;
}

template<class Key>
bool sMap<Key>::removeKey(Key key) {
    return sList::base_remove(sMap::base_lookup(key)) != nullptr;
}

template<class Key>
void sMap<Key>::remAllME() {
    while (sListEntry* entry = after(nullptr))
        sList::base_remove(entry);
}

template<class Key>
void sMap<Key>::leaving(sListEntry* left) {
    auto* entry = dynamic_cast<sMapEntry*>(left);
    if (!entry || !keyOf(*entry)) return;
    const auto found = index_.find(*keyOf(*entry));
    if (found == index_.end() || found->second != entry) return;
    index_.erase(found);
    if (--entry->map_count_ > 0) return;
    entry->number_.reset();
    entry->text_.reset();
}

template class sMap<uint32_t>;
template class sMap<std::string_view>;

sMapEntry* sMapString::partial_lookup(std::string_view text) const {
    for (sListEntry* entry = after(nullptr); entry; entry = after(entry))
        if (auto* keyed = dynamic_cast<sMapEntry*>(entry); keyed && text.starts_with(keyed->getMEText()))
            return keyed;
    return nullptr;
}

} // namespace vireo
