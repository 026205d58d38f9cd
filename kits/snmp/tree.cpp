/*
 * Merges the object tables of all MIBs into one tree of arcs, and looks up names in it. build()
 * makes a leaf for each object, sorts the leaves, links each to the next and lets subtree() group
 * them arc by arc. find() and firstAfter() then walk down from the root without changing anything;
 * while the root is null, both return null. Each list of arcs is ascending and ends with an entry
 * without a child, and the searches rely on both.
 */
#include "kits/snmp/tree.h"

#include "kits/snmp/oid.h"

#include <algorithm>
#include <cstdio>

namespace snmp {

namespace {

const InnerNode* inner(const Node* node) {
    return static_cast<const InnerNode*>(node);
}
const Leaf* leaf(const Node* node) {
    return static_cast<const Leaf*>(node);
}

// Needs no test for an empty list: subtree() gives each inner node at least one entry with a
// child. The first has the smallest arc, so this leaf comes first in a walk.
const Leaf* firstLeaf(const Node* node) {
    while (node->type == 0)
        node = inner(node)->arcs[0].child;
    return leaf(node);
}

// `rest` is what remains of the name below this node. A leaf is returned even when the name equals
// its own, because its instances still come after: after 1.3.5 comes 1.3.5.0.
const Leaf* firstAfterIn(const Node* node, Oid rest) {
    if (node->type == 1) return leaf(node);
    for (const ArcEntry* entry = inner(node)->arcs; entry->child; entry++) {
        if (rest.empty() || entry->arc > rest[0]) return firstLeaf(entry->child);
        if (entry->arc < rest[0]) continue;
        // Nothing may be left under an equal arc, and then the loop goes on to the next larger
        // one.
        if (const Leaf* found = firstAfterIn(entry->child, rest.subspan(1))) return found;
    }
    return nullptr;
}

void fill(Leaf& leaf, const Object& object) {
    static const Routines none;
    const Routines& routines = object.routines ? *object.routines : none;
    auto either = [](Method routine, Method otherwise) { return routine ? routine : otherwise; };
    leaf.type = 1;
    leaf.tag = object.tag;
    leaf.access = object.access;
    leaf.text = object.name;
    leaf.cookie = object.cookie;
    leaf.test_changes = routines.test_changes;
    // The access bits come before the table's routines: an object that cannot be read never gets
    // its own get or next, even if they are given.
    leaf.get = object.access & access_read ? either(routines.get, null_get_async) : null_get_async;
    leaf.next = object.access & access_read ? either(routines.next, std_next_async) : null_next_async;
    leaf.test = object.access & access_write ? either(routines.test, null_test_async) : null_test_async;
    leaf.set = object.access & access_write ? either(routines.set, null_set_async) : null_set_async;
}

} // namespace

// Returns false in all cases, so that build() can log and leave in one statement.
bool Tree::fault(const char* text, const char* object) {
    char line[160];
    snprintf(line, sizeof line, "MIB tables: %s: %s", object, text);
    hooks_.snmpdLog(LogLevel::error, line);
    mib_root_node = nullptr;
    return false;
}

bool Tree::build(std::span<const Mib* const> mibs) {
    size_t count = 0;
    for (const Mib* mib : mibs)
        count += mib->objects.size();
    if (count == 0) return fault("empty", "all");
    Leaf* leaves = memory_.make<Leaf>(count);
    if (!leaves) return fault("no memory", "all");

    Leaf* next = leaves;
    for (const Mib* mib : mibs) {
        for (const Object& object : mib->objects) {
            // Room for two full identifiers, because root and arcs are parsed one behind the other
            // and their sum is checked only afterwards.
            uint32_t arcs[2 * longest_oid];
            int root = parseOid(mib->root, arcs);
            int rest = root < 1 ? -1 : parseOid(object.arcs, arcs + root);
            if (rest < 0 || root + rest > static_cast<int>(longest_oid))
                return fault("no identifier", object.name);
            next->name = memory_.copy({arcs, static_cast<size_t>(root + rest)});
            if (next->name.empty()) return fault("no memory", object.name);
            fill(*next++, object);
        }
    }
    std::span<Leaf> all(leaves, count);
    std::ranges::sort(all, [](const Leaf& a, const Leaf& b) { return compare(a.name, b.name) < 0; });
    for (size_t i = 0; i + 1 < count; i++) {
        // Comparing neighbours is enough: after sorting, names that begin with a given name follow
        // it directly. Equal names are caught too, as each begins with the other.
        if (startsWith(leaves[i + 1].name, leaves[i].name))
            return fault("below another object", leaves[i + 1].text);
        leaves[i].successor = &leaves[i + 1];
    }
    mib_root_node = subtree(all, 0);
    return mib_root_node || fault("no memory", "all");
}

// The node for these leaves, which are sorted and share their first `depth` arcs.
const Node* Tree::subtree(std::span<Leaf> leaves, size_t depth) {
    // No name begins another, so in a larger group each name still has an arc at this depth.
    if (leaves.size() == 1 && leaves[0].name.size() == depth) return leaves.data();
    // Counts the runs of equal arcs: 1, 1, 4 gives 2, and one more entry ends the list.
    size_t different = 1;
    for (size_t i = 1; i < leaves.size(); i++)
        different += leaves[i].name[depth] != leaves[i - 1].name[depth];
    InnerNode* node = memory_.make<InnerNode>(1);
    ArcEntry* entry = memory_.make<ArcEntry>(different + 1);
    if (!node || !entry) return nullptr;
    node->arcs = entry;
    while (!leaves.empty()) {
        entry->arc = leaves[0].name[depth];
        size_t same = 1;
        while (same < leaves.size() && leaves[same].name[depth] == entry->arc)
            same++;
        entry->child = subtree(leaves.first(same), depth + 1);
        if (!entry->child) return nullptr;
        entry++;
        leaves = leaves.subspan(same);
    }
    return node;
}

const Leaf* Tree::find(Oid name) const {
    const Node* node = mib_root_node;
    for (size_t depth = 0; node && node->type == 0; depth++) {
        // The name ends above any object. A name that goes on past a leaf is found, and its
        // remaining arcs are the instance.
        if (depth == name.size()) return nullptr;
        const ArcEntry* entry = inner(node)->arcs;
        while (entry->child && entry->arc < name[depth])
            entry++;
        node = entry->child && entry->arc == name[depth] ? entry->child : nullptr;
    }
    return leaf(node);
}

const Leaf* Tree::firstAfter(Oid name) const {
    return mib_root_node ? firstAfterIn(mib_root_node, name) : nullptr;
}

} // namespace snmp
