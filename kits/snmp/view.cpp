#include "kits/snmp/view.h"

#include "kits/snmp/ber.h"

#include <cstdio>

namespace snmp {

namespace {

constexpr size_t mask_arcs = 32;
constexpr uint32_t root_arcs = 3; // ccitt, iso and both

bool mustMatch(uint32_t mask, size_t arc) {
    return arc >= mask_arcs || mask >> (mask_arcs - 1 - arc) & 1;
}

} // namespace

size_t encodeSubtree(Oid subtree, uint8_t* encoded) {
    if (subtree.size() == 1) {
        encoded[0] = static_cast<uint8_t>(subtree[0]);
        return subtree[0] < root_arcs;
    }
    uint8_t contents[longest_encoded_subtree];
    Writer writer(contents, sizeof contents);
    writer.oidContents(subtree);
    if (writer.failed() || subtree.empty()) return 0;
    std::ranges::copy(writer.bytes(), encoded);
    return writer.size();
}

bool decodeSubtree(Bytes encoded, Subtree* subtree) {
    uint32_t arcs[longest_oid];
    if (encoded.size() == 1 && encoded[0] < root_arcs) {
        arcs[0] = encoded[0];
        return subtree->set({arcs, 1});
    }
    return subtree->set({arcs, decodeOid(encoded, arcs)});
}

bool Subtree::set(Oid oid) {
    uint8_t encoded[longest_encoded_subtree];
    if (encodeSubtree(oid, encoded) == 0) return false;
    count = static_cast<uint8_t>(oid.size());
    std::ranges::copy(oid, arcs);
    return true;
}

bool Subtree::setMask(Bytes octets) {
    if (octets.size() > sizeof mask) return false;
    mask_length = static_cast<uint8_t>(octets.size());
    mask = whole_mask;
    for (size_t i = 0; i < octets.size(); i++) {
        size_t shift = 8 * (sizeof mask - 1 - i);
        mask = (mask & ~(uint32_t{0xFF} << shift)) | static_cast<uint32_t>(octets[i]) << shift;
    }
    return true;
}

bool Subtree::holds(Oid name) const {
    return name.size() >= count && meets(name);
}

bool Subtree::meets(Oid prefix) const {
    for (size_t i = 0; i < std::min<size_t>(count, prefix.size()); i++)
        if (arcs[i] != prefix[i] && mustMatch(mask, i)) return false;
    return true;
}

Index ViewRow::index() const {
    Index index;
    index.add(view.get(), true);
    index.add(subtree.oid());
    return index;
}

bool viewShows(const ViewTable& table, Bytes view, Oid name) {
    return familyType(table, name, [&](const ViewRow& row) { return row.view == view; }) == included;
}

bool viewMeets(const ViewTable& table, Bytes view, Oid prefix) {
    bool found = false;
    table.forEach([&](const ViewRow& row) {
        found = found || (row.type == included && row.view == view && row.subtree.meets(prefix));
    });
    return found;
}

Name numberedView(int number) {
    if (number == community_view) return "v1access";
    char text[16];
    snprintf(text, sizeof text, "%d", number);
    return text;
}

} // namespace snmp
