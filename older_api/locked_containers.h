#pragma once

// The same lists and maps for elements that several tasks reach: every operation waits for the container's
// lock, and then for the element's, which an element has when it can be in two containers or more.

#include "older_api/map.h"
#include "platform/semaphore.h"

namespace vireo {

// A failure to take or make the lock is a fatal fault, reported with its owner's code.
class ContainerLock {
public:
    ContainerLock(uint32_t fault, bool needed = true);
    ~ContainerLock() { retire(); }
    ContainerLock(const ContainerLock&) = delete;
    int take() const; // 0, or -1
    int give() const;
    void retire(); // waits for it once more; from then on it holds nobody

private:
    Semaphore* semaphore_;
    uint32_t fault_;
};

class ListEntry : public sListEntry {
public:
    explicit ListEntry(int most_lists = 1);
    ~ListEntry() override;
    int leSemTake() const { return lock_.take(); }
    int leSemGive() const { return lock_.give(); }
    const ContainerLock* lock() const override { return &lock_; }

private:
    ContainerLock lock_;
};

class MapEntry : public sMapEntry {
public:
    explicit MapEntry(int most_maps = 1);
    ~MapEntry() override;
    int meSemTake() const { return lock_.take(); }
    int meSemGive() const { return lock_.give(); }
    const ContainerLock* lock() const override { return &lock_; }

private:
    ContainerLock lock_;
};

// What lists and maps have in common. Functions return null when a lock cannot be had.
template<class Container>
class Locked : public Container {
public:
    sListEntry* base_addTail(sListEntry* entry) override;
    sListEntry* base_remove(sListEntry* entry) override;
    sListEntry* base_lookup(sListEntry* entry) override;
    sListEntry* base_pop() override;
    sListEntry* base_peek() override;

protected:
    Locked(const char* name, uint32_t fault) : Container(name), lock_(fault) {}
    ~Locked() override;

    // Runs `operation` with the container's lock and the element's.
    template<class Operation>
    auto with(const sListEntry* entry, Operation operation) -> decltype(operation()) {
        if (lock_.take() != 0) return {};
        const ContainerLock* element = entry ? entry->lock() : nullptr;
        decltype(operation()) result{};
        if (!element || element->take() == 0) {
            result = operation();
            if (element) element->give();
        }
        lock_.give();
        return result;
    }

    ContainerLock lock_;
};

class List : public Locked<sList> {
public:
    explicit List(const char* name);
    int listSemTake() const { return lock_.take(); }
    int listSemGive() const { return lock_.give(); }

    // Null as well while another iteration is open. It ends at the last element, or with `doneIterating`.
    sListEntry* base_getFirst() override;
    sListEntry* base_getNext() override;
    sListEntry* base_getLast() override;
    void doneIterating() override;

private:
    bool iterating_ = false;
};

template<class Map, class Key>
class LockedMap : public Locked<Map> {
public:
    sMapEntry* base_add(Key key, sMapEntry* entry) override;
    sMapEntry* base_lookup(Key key) override; // null as well from inside `modTest`
    using Locked<Map>::base_lookup;
    using Map::removeKey;
    bool removeKey(Key key) override;
    void modTest(int depth) override;

protected:
    using Locked<Map>::Locked;

private:
    bool in_mod_test_ = false;
};

class MapInt : public LockedMap<sMapInt, uint32_t> {
public:
    explicit MapInt(const char* name);
    int mapIntSemTake() const { return lock_.take(); }
    int mapIntSemGive() const { return lock_.give(); }
};

class MapString : public LockedMap<sMapString, std::string_view> {
public:
    explicit MapString(const char* name);
    int mapStringSemTake() const { return lock_.take(); }
    int mapStringSemGive() const { return lock_.give(); }
};

} // namespace vireo
