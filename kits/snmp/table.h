#pragma once

// The engine's own tables: a fixed number of rows, each named by an index as a MIB names it. Every call works on a copy
// of the row, so that no lock is held while a row is looked at.

#include "kits/snmp/hooks.h"
#include "kits/snmp/oid.h"

#include <algorithm>
#include <cstring>

namespace snmp {

// Octets with a fixed room.
template<size_t room>
struct Octets {
    uint8_t length = 0;
    uint8_t bytes[room] = {};

    static constexpr size_t longest = room;
    Octets() = default;
    Octets(const char* text) { set({reinterpret_cast<const uint8_t*>(text), strlen(text)}); }
    explicit Octets(Bytes value) { set(value); }
    bool set(Bytes value) { // false, and unchanged, when it is too long
        if (value.size() > room) return false;
        *this = Octets();
        length = static_cast<uint8_t>(value.size());
        std::ranges::copy(value, bytes);
        return true;
    }
    Bytes get() const { return {bytes, length}; }
    bool operator==(const Octets& other) const { return std::ranges::equal(get(), other.get()); }
    bool operator==(Bytes other) const { return std::ranges::equal(get(), other); }
    bool empty() const { return length == 0; }
};
using Name = Octets<32>;

enum RowStatus : uint8_t {
    row_free = 0,
    row_active = 1,
    row_not_in_service = 2,
    row_not_ready = 3,
    row_create_and_go = 4, // these three are orders, no states
    row_create_and_wait = 5,
    row_destroy = 6,
};

enum Storage : uint8_t {
    storage_other = 1,
    storage_volatile = 2,
    storage_nonvolatile = 3,
    storage_permanent = 4,
    storage_read_only = 5,
};

// Collects the arcs of a row's index.
class Index {
public:
    void add(uint32_t arc) { arcs_[count_++] = arc; }
    void add(Bytes octets, bool length_first) {
        if (length_first) add(static_cast<uint32_t>(octets.size()));
        for (uint8_t octet : octets)
            add(octet);
    }
    void add(Oid oid) {
        add(static_cast<uint32_t>(oid.size()));
        for (uint32_t arc : oid)
            add(arc);
    }
    operator Oid() const { return {arcs_, count_}; }

private:
    uint32_t arcs_[longest_oid];
    size_t count_ = 0;
};

// A Row has `uint8_t status`, 0 while the place is free, and `Index index() const`.
template<class Row, size_t rows>
class Table {
public:
    static constexpr size_t capacity = rows;
    explicit Table(Hooks& hooks) : hooks_(hooks) {}

    bool find(Oid index, Row* row) const {
        Guard guard(hooks_);
        const Row* place = at(index);
        if (place) *row = *place;
        return place != nullptr;
    }
    bool next(Oid index, Row* row) const { // the first row after this index
        Guard guard(hooks_);
        const Row* best = nullptr;
        for (const Row& other : rows_)
            if (other.status != row_free && compare(other.index(), index) > 0 &&
                (!best || compare(other.index(), best->index()) < 0))
                best = &other;
        if (best) *row = *best;
        return best != nullptr;
    }
    bool first(Row* row) const { return next({}, row); }
    bool install(const Row& row) { // in place of the one with its index. False when the table is full
        Guard guard(hooks_);
        Row* place = const_cast<Row*>(at(row.index()));
        if (!place) place = std::ranges::find(rows_, uint8_t{row_free}, &Row::status);
        if (place == std::end(rows_)) return false;
        *place = row;
        return true;
    }
    bool remove(Oid index) {
        Guard guard(hooks_);
        Row* place = const_cast<Row*>(at(index));
        if (place) *place = Row();
        return place != nullptr;
    }
    template<class Wanted>
    bool findActive(Wanted wanted, Row* row) const { // the first one that is
        bool found = false;
        forEach([&](const Row& other) {
            if (found || !wanted(other)) return;
            found = true;
            *row = other;
        });
        return found;
    }
    // Frees the places of rows that were marked as destroyed, each after `leave` has seen it.
    template<class Leave>
    void clearDestroyed(Leave leave) {
        for (Row& place : rows_) {
            hooks_.lock();
            Row row = place;
            hooks_.unlock();
            if (row.status != row_destroy) continue;
            leave(row);
            Guard guard(hooks_);
            if (place.status == row_destroy) place = Row();
        }
    }
    void clear() {
        Guard guard(hooks_);
        std::ranges::fill(rows_, Row());
    }
    size_t count() const {
        Guard guard(hooks_);
        return rows - static_cast<size_t>(std::ranges::count(rows_, uint8_t{row_free}, &Row::status));
    }
    // Calls `look` for every active row, with the lock held: it may only look.
    template<class Look>
    void forEach(Look look) const {
        Guard guard(hooks_);
        for (const Row& row : rows_)
            if (row.status == row_active) look(row);
    }

private:
    const Row* at(Oid index) const {
        for (const Row& row : rows_)
            if (row.status != row_free && equal(row.index(), index)) return &row;
        return nullptr;
    }

    Hooks& hooks_;
    Row rows_[rows];
};

} // namespace snmp
