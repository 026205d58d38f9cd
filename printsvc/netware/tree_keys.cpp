#include "printsvc/netware/tree_keys.h"

#include "platform/bytes.h"
#include "printsvc/netware/directory.h"

namespace vireo {

namespace {

void addWord(std::string& bytes, uint32_t word) {
    char little[2];
    storeLittle16(little, word);
    bytes.append(little, sizeof little);
}

uint32_t wordAt(std::string_view bytes, size_t at) {
    return at + 2 <= bytes.size() ? loadLittle16(&bytes[at]) : 0;
}

// Two headers of the same form: a version of four bytes, and a kind.
bool isHeader(std::string_view bytes, uint32_t kind) {
    return wordAt(bytes, 0) < 2 && wordAt(bytes, 2) == 0 && wordAt(bytes, 4) == kind;
}

} // namespace

std::optional<std::string> keyInAttribute(std::string_view value) {
    constexpr uint32_t certificate = 4, key = 3, largest_key = 512;
    constexpr size_t names_size_at = 10, key_size_at = 20, names_at = 26, inner_type_at = 6, inner_header = 12;
    const size_t size = wordAt(value, key_size_at), inner_at = names_at + wordAt(value, names_size_at);
    if (!isHeader(value, certificate) || size == 0 || size > largest_key ||
        inner_at + inner_header + size > value.size())
        return {};
    const std::string_view inner = value.substr(inner_at);
    if (!isHeader(inner, key) || wordAt(inner, inner_type_at) != 1) return {};
    return std::string(inner.substr(inner_header, size));
}

std::string_view partOfKey(std::string_view key, std::string_view kind, std::string_view tag) {
    constexpr size_t tag_size = 2, header = tag_size + 2;
    if (!key.starts_with(kind)) return {};
    for (size_t at = kind.size(); at + header <= key.size();) {
        const size_t size = wordAt(key, at + tag_size);
        if (size > key.size() - at - header) return {};
        if (key.substr(at, tag_size) == tag) return key.substr(at + header, size);
        at += header + size;
    }
    return {};
}

std::string inEnvelope(std::string_view encrypted) {
    std::string envelope;
    for (const uint32_t word : {1u, 0u, 9u, 2u, uint32_t(encrypted.size()), 0u})
        addWord(envelope, word);
    return envelope.append(encrypted);
}

std::string makeCredential(std::string_view ticket, uint32_t random, std::string_view name) {
    constexpr uint32_t rest_size = 22, filled_later = 0;
    std::string credential = DirectoryWriter()
                                 .number(0)
                                 .number(60)
                                 .number(filled_later)
                                 .number(uint32_t(name.size()) + rest_size)
                                 .number(1)
                                 .all();
    addWord(credential, 6);
    credential += ticket;
    addWord(credential, random);
    addWord(credential, random >> 16);
    addWord(credential, 0);
    addWord(credential, uint32_t(name.size()));
    return credential.append(name);
}

} // namespace vireo
