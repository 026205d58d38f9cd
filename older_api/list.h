#pragma once

// Lists whose elements can be in several of them at once. An element derives from sListEntry and says at
// construction how many lists it may join; lists neither allocate nor free elements, and joining, leaving and
// asking take the same short time however long a list is.
//
// These take no lock (see older_api/locked_containers.h). Functions return the element, or null when they could not do
// it.

#include <memory>
#include <string>

namespace vireo {

class sList;
class ContainerLock;

class sListEntry {
public:
    explicit sListEntry(int most_lists = 1);
    sListEntry(const sListEntry&) = delete;
    virtual ~sListEntry(); // leaves every list

    bool isEmpty() const { return leListCount() == 0; }
    int leListCount() const;
    void remFromAllLists();

    // The lists that it is in, one after the other: `place` keeps where it was. Null at the end.
    sList* getFirstLID(int* place) const;
    sList* getNextLID(int* place) const;

    virtual void modTest(int) {}
    virtual void dump(int) {}
    virtual const ContainerLock* lock() const { return nullptr; } // of elements that several tasks reach

private:
    friend class sList;
    struct Link {
        Link *next = nullptr, *previous = nullptr;
        sList* list = nullptr; // null: free
        sListEntry* entry = nullptr;
    };
    Link* linkIn(const sList* list) const; // null: a free link

    std::unique_ptr<Link[]> links_;
    int most_lists_;
};

class sList {
public:
    explicit sList(const char* name);
    sList(const sList&) = delete;
    virtual ~sList(); // lets go of its elements

    // Null when it is here already, or in as many lists as it may be.
    virtual sListEntry* base_addTail(sListEntry* entry);
    sListEntry* base_add(sListEntry* entry) { return base_addTail(entry); }
    virtual sListEntry* base_remove(sListEntry* entry);
    virtual sListEntry* base_pop();
    sListEntry* base_pop(sListEntry* entry) { return base_remove(entry); }
    virtual sListEntry* base_lookup(sListEntry* entry);

    // One iteration at a time. Any element may be removed meanwhile.
    virtual sListEntry* base_getFirst();
    virtual sListEntry* base_getNext();
    virtual void doneIterating() { cursor_ = nullptr; }
    virtual sListEntry* base_getLast(); // ends the iteration
    virtual sListEntry* base_peek();    // the first one; leaves the iteration alone

    int getCount() const { return count_; }
    int depth() const { return count_; }
    bool isEmpty() const { return count_ == 0; }
    const char* getName() const { return name_.c_str(); }

    virtual void modTest(int depth);
    virtual void dump(int depth);

protected:
    virtual void leaving(sListEntry*) {} // what a derived container keeps about an element goes with it
    sListEntry* after(const sListEntry* entry) const; // null: the first one

private:
    using Link = sListEntry::Link;
    std::string name_;
    Link ends_; // the ring of links begins and ends here
    Link* cursor_ = nullptr;
    int count_ = 0;

    sListEntry* entryAt(const Link* link) const { return link == &ends_ ? nullptr : link->entry; }
};

} // namespace vireo
