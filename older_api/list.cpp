#include "older_api/list.h"

#include "platform/report.h"

#include <cassert>

namespace vireo {

static constexpr uint32_t fault_no_name = 0x19060035;

// ---------------------------------------------------------------------------------------------------- elements

sListEntry::sListEntry(int most_lists)
    : links_(new Link[static_cast<size_t>(most_lists)]), most_lists_(most_lists) {
    assert(most_lists > 0);
    for (int i = 0; i < most_lists; ++i)
        links_[static_cast<size_t>(i)].entry = this;
}

sListEntry::~sListEntry() {
    remFromAllLists();
}

sListEntry::Link* sListEntry::linkIn(const sList* list) const {
    for (int i = 0; i < most_lists_; ++i)
        if (Link& link = links_[static_cast<size_t>(i)]; link.list == list) return &link;
    return nullptr;
}

int sListEntry::leListCount() const {
    int count = 0, place;
    for (const sList* list = getFirstLID(&place); list; list = getNextLID(&place))
        ++count;
    return count;
}

void sListEntry::remFromAllLists() {
    int place;
    for (sList* list = getFirstLID(&place); list; list = getNextLID(&place))
        list->base_remove(this);
}

sList* sListEntry::getFirstLID(int* place) const {
    *place = -1;
    return getNextLID(place);
}

sList* sListEntry::getNextLID(int* place) const {
    while (++*place < most_lists_)
        if (sList* list = links_[static_cast<size_t>(*place)].list) return list;
    return nullptr;
}

// ------------------------------------------------------------------------------------------------------- lists

sList::sList(const char* name) : name_(name ? name : "") {
    if (!name) reportFatal(fault_no_name);
    ends_.next = ends_.previous = &ends_;
}

sList::~sList() {
    while (sListEntry* entry = entryAt(ends_.next))
        sList::base_remove(entry);
}

sListEntry* sList::base_addTail(sListEntry* entry) {
    if (!entry || entry->linkIn(this)) return nullptr;
    Link* link = entry->linkIn(nullptr);
    if (!link) return nullptr;
    link->list = this;
    link->next = &ends_;
    link->previous = ends_.previous;
    ends_.previous->next = link;
    ends_.previous = link;
    ++count_;
    return entry;
}

sListEntry* sList::base_remove(sListEntry* entry) {
    Link* link = entry ? entry->linkIn(this) : nullptr;
    if (!link) return nullptr;
    leaving(entry);
    if (cursor_ == link) cursor_ = link->next;
    link->previous->next = link->next;
    link->next->previous = link->previous;
    link->list = nullptr;
    --count_;
    return entry;
}

sListEntry* sList::base_pop() {
    return sList::base_remove(entryAt(ends_.next));
}

sListEntry* sList::base_lookup(sListEntry* entry) {
    return entry && entry->linkIn(this) ? entry : nullptr;
}

sListEntry* sList::base_getFirst() {
    cursor_ = ends_.next;
    return sList::base_getNext();
}

sListEntry* sList::base_getNext() {
    sListEntry* entry = cursor_ ? entryAt(cursor_) : nullptr;
    cursor_ = entry ? cursor_->next : nullptr;
    return entry;
}

sListEntry* sList::base_getLast() {
    cursor_ = nullptr;
    return entryAt(ends_.previous);
}

sListEntry* sList::base_peek() {
    return entryAt(ends_.next);
}

sListEntry* sList::after(const sListEntry* entry) const {
    return entryAt(entry ? entry->linkIn(this)->next : ends_.next);
}

void sList::modTest(int depth) {
    for (sListEntry* entry = after(nullptr); entry; entry = after(entry))
        entry->modTest(depth + 2);
}

void sList::dump(int depth) {
    for (sListEntry* entry = after(nullptr); entry; entry = after(entry))
        entry->dump(depth + 2);
}

} // namespace vireo
