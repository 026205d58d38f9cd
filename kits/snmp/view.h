#pragma once

// Views: which names a requester may see or write. A view is made of subtrees that it includes or excludes.

#include "kits/snmp/table.h"

namespace snmp {

inline constexpr size_t longest_encoded_subtree = 32; // what the stored table has room for
inline constexpr uint32_t whole_mask = 0xFFFFFFFF;

// A subtree under a mask: where the mask has a 0 bit (the first arc's is the highest), any arc will do.
struct Subtree {
    uint8_t count = 0, mask_length = 0; // the mask's octets, as a manager reads them
    uint32_t arcs[longest_encoded_subtree + 1] = {};
    uint32_t mask = whole_mask;

    Oid oid() const { return {arcs, count}; }
    bool set(Oid oid); // false when the stored tables have no room for it
    bool setMask(Bytes octets);
    bool holds(Oid name) const;
    bool meets(Oid prefix) const; // some name below `prefix` is in the subtree
};

// A subtree's arcs as they are stored: as in a message, but a single arc (which no message can carry) is one byte of
// its own. `encoded` has room for `longest_encoded_subtree`; the length, or false when these are no arcs.
size_t encodeSubtree(Oid subtree, uint8_t* encoded);
bool decodeSubtree(Bytes encoded, Subtree* subtree);

enum FamilyType : uint8_t { included = 1, excluded = 2 };

struct ViewRow {
    uint8_t status = row_free, storage = storage_nonvolatile;
    Name view;
    Subtree subtree;
    uint8_t type = included;

    Index index() const;
};

using ViewTable = Table<ViewRow, 10>;

// The family that decides on a name is the one with the longest subtree, the last of equally long ones. `table` is any
// range of rows with a subtree and a type; `chosen` says which of them count. 0 when none holds the name.
template<class TableType, class Chosen>
uint8_t familyType(const TableType& table, Oid name, Chosen chosen) {
    Subtree best;
    uint8_t type = 0;
    table.forEach([&](const auto& row) {
        if (!chosen(row) || !row.subtree.holds(name)) return;
        if (type && (row.subtree.count < best.count ||
                     (row.subtree.count == best.count && compare(row.subtree.oid(), best.oid()) < 0)))
            return;
        best = row.subtree;
        type = row.type;
    });
    return type;
}

bool viewShows(const ViewTable& table, Bytes view, Oid name);
bool viewMeets(const ViewTable& table, Bytes view, Oid prefix); // it may show something below `prefix`

// Views also have numbers, for products without the tables of version 3. Community requests use view 1.
inline constexpr int community_view = 1;
Name numberedView(int number);

} // namespace snmp
