#include "kits/snmp/oid.h"

#include <algorithm>
#include <charconv>
#include <cstring>

namespace snmp {

int compare(Oid left, Oid right) {
    size_t common = std::min(left.size(), right.size());
    for (size_t i = 0; i < common; i++)
        if (left[i] != right[i]) return left[i] < right[i] ? -1 : 1;
    return left.size() == right.size() ? 0 : left.size() < right.size() ? -1 : 1;
}

bool equal(Oid left, Oid right) {
    return std::ranges::equal(left, right);
}

bool startsWith(Oid name, Oid prefix) {
    return name.size() >= prefix.size() && std::ranges::equal(name.first(prefix.size()), prefix);
}

int parseOid(const char* text, uint32_t* arcs) {
    const char* end = text + strlen(text);
    size_t count = 0;
    while (text != end) {
        if (count == longest_oid) return -1;
        auto [rest, error] = std::from_chars(text, end, arcs[count]);
        if (error != std::errc()) return -1;
        count++;
        text = rest;
        if (text == end) break;
        if (*text++ != '.' || text == end) return -1;
    }
    return static_cast<int>(count);
}

} // namespace snmp
