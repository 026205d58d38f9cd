#pragma once

// The objects that an agent serves. Each MIB is a table, and the engine builds the tree that it walks from all of them.
//
//     const Routines system_routines{.get = systemGet, .test = systemTest, .set = systemSet};
//     const Object system_objects[] = {
//         {"1", "sysDescr", access_read, tag_octets, &system_routines},
//         {"4", "sysContact", access_both, tag_octets, &system_routines},
//     };
//     const Mib system_mib{"1.3.6.1.2.1.1", system_objects};

#include "kits/snmp/hooks.h"
#include "kits/snmp/packet.h"

namespace snmp {

enum Access : uint8_t { access_read = 1, access_write = 2, access_both = 3 };

// What is left out is `null_get_async`, `std_next_async` (`null_next_async` when the object cannot be read),
// `null_test_async` and `null_set_async`.
struct Routines {
    Method get = nullptr, next = nullptr, test = nullptr, set = nullptr;
    bool test_changes = false; // whoever owns the value takes it in the test phase: all others are tested first
};

struct Object {
    const char* arcs; // below the MIB's root
    const char* name;
    Access access;
    uint8_t tag; // tag_subtree: the routines handle every name below
    const Routines* routines;
    const void* cookie = nullptr; // the agent's own; routines find it at `binding->leaf`
};

struct Mib {
    const char* root;
    std::span<const Object> objects;
};

struct Node {
    uint16_t type = 0; // 0 inner, 1 leaf
};

struct ArcEntry {
    uint32_t arc = 0;
    const Node* child = nullptr; // null ends the list
};

struct InnerNode : Node {
    const ArcEntry* arcs = nullptr; // ascending
};

struct Leaf : Node {
    uint8_t tag = 0;
    uint8_t access = 0;
    Method test = nullptr, get = nullptr, set = nullptr, next = nullptr;
    uint32_t locator = 0;
    const void* cookie = nullptr;
    bool test_changes = false;
    // The numbered views (bit 0: number 1) in which a community may read and write the object at all.
    uint32_t view_mask = 0xFF, write_mask = 0xFF;
    Oid name;
    const char* text = nullptr;
    const Leaf* successor = nullptr; // in the order of a walk

    bool scalar() const { return next == std_next_async; }
};

class Tree {
public:
    explicit Tree(Hooks& hooks) : memory_(hooks), hooks_(hooks) {}

    // Once, before the first request. False, with a log entry, when a table is at fault (a name that is no identifier,
    // one object twice or below another) or there is no memory; the tree is empty then.
    bool build(std::span<const Mib* const> mibs);

    const Leaf* find(Oid name) const;       // the object whose name begins this one, or null
    const Leaf* firstAfter(Oid name) const; // the first that can have an instance after this name, or null
    const Node* mib_root_node = nullptr;

private:
    bool fault(const char* text, const char* object);
    const Node* subtree(std::span<Leaf> leaves, size_t depth);

    Arena memory_;
    Hooks& hooks_;
};

} // namespace snmp
