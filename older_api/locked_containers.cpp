#include "older_api/locked_containers.h"

#include "platform/report.h"

namespace vireo {

static constexpr uint32_t fault_list_entry = 0x1903006E, fault_map_entry = 0x19050044, fault_list = 0x1907005B,
                          fault_map_int = 0x19090087, fault_map_string = 0x190B006F;

// ------------------------------------------------------------------------------------------------------- locks

ContainerLock::ContainerLock(uint32_t fault, bool needed)
    : semaphore_(needed ? semBCreate(0, 1) : nullptr), fault_(fault) {
    if (needed && !semaphore_) reportFatal(fault_);
}

int ContainerLock::take() const {
    if (!semaphore_ || semTake(semaphore_, wait_forever) == 0) return 0;
    reportFatal(fault_);
    return -1;
}

int ContainerLock::give() const {
    return semaphore_ ? semGive(semaphore_) : 0;
}

void ContainerLock::retire() {
    if (!semaphore_) return;
    take();
    semDelete(semaphore_);
    semaphore_ = nullptr;
}

// ---------------------------------------------------------------------------------------------------- elements

ListEntry::ListEntry(int most_lists) : sListEntry(most_lists), lock_(fault_list_entry, most_lists > 1) {}

ListEntry::~ListEntry() {
    lock_.retire();
    remFromAllLists();
}

MapEntry::MapEntry(int most_maps) : sMapEntry(most_maps), lock_(fault_map_entry, most_maps > 1) {}

MapEntry::~MapEntry() {
    lock_.retire();
    remFromAllLists();
}

// ---------------------------------------------------------------------------------------------- all containers

template<class Container>
Locked<Container>::~Locked() {
    lock_.retire();
    while (sListEntry* entry = this->after(nullptr))
        Locked::base_remove(entry);
}

template<class Container>
sListEntry* Locked<Container>::base_addTail(sListEntry* entry) {
    return with(entry, [&] { return Container::base_addTail(entry); });
}

template<class Container>
sListEntry* Locked<Container>::base_remove(sListEntry* entry) {
    return with(entry, [&] { return Container::base_remove(entry); });
}

template<class Container>
sListEntry* Locked<Container>::base_lookup(sListEntry* entry) {
    return with(entry, [&] { return sList::base_lookup(entry); });
}

template<class Container>
sListEntry* Locked<Container>::base_pop() {
    return with(nullptr, [&] { return Container::base_pop(); });
}

template<class Container>
sListEntry* Locked<Container>::base_peek() {
    return with(nullptr, [&] { return Container::base_peek(); });
}

template class Locked<sList>;
template class Locked<sMapInt>;
template class Locked<sMapString>;

// ------------------------------------------------------------------------------------------------------- lists

List::List(const char* name) : Locked(name, fault_list) {}

sListEntry* List::base_getFirst() {
    return with(nullptr, [&]() -> sListEntry* {
        if (iterating_) return nullptr;
        sListEntry* entry = sList::base_getFirst();
        iterating_ = entry != nullptr;
        return entry;
    });
}

sListEntry* List::base_getNext() {
    return with(nullptr, [&] {
        sListEntry* entry = sList::base_getNext();
        if (!entry) doneIterating();
        return entry;
    });
}

sListEntry* List::base_getLast() {
    return with(nullptr, [&] {
        doneIterating();
        return sList::base_getLast();
    });
}

void List::doneIterating() {
    iterating_ = false;
}

// -------------------------------------------------------------------------------------------------------- maps

template<class Map, class Key>
sMapEntry* LockedMap<Map, Key>::base_add(Key key, sMapEntry* entry) {
    return this->with(entry, [&] { return Map::base_add(key, entry); });
}

template<class Map, class Key>
sMapEntry* LockedMap<Map, Key>::base_lookup(Key key) {
    if (in_mod_test_) return nullptr;
    return this->with(nullptr, [&] { return Map::base_lookup(key); });
}

template<class Map, class Key>
bool LockedMap<Map, Key>::removeKey(Key key) {
    return this->with(nullptr, [&] { return Map::removeKey(key); });
}

template<class Map, class Key>
void LockedMap<Map, Key>::modTest(int depth) {
    this->with(nullptr, [&] {
        in_mod_test_ = true;
        Map::modTest(depth);
        return in_mod_test_ = false;
    });
}

template class LockedMap<sMapInt, uint32_t>;
template class LockedMap<sMapString, std::string_view>;

MapInt::MapInt(const char* name) : LockedMap(name, fault_map_int) {}
MapString::MapString(const char* name) : LockedMap(name, fault_map_string) {}

} // namespace vireo
