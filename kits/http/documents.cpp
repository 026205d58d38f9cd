#include "kits/http/documents.h"

#include <cassert>
#include <cstring>

namespace http {

using namespace format;

namespace {

class ArchiveReader {
public:
    explicit ArchiveReader(const __INTERNALARCHIVE& archive) : archive(archive) {}

    bool read(std::unordered_map<std::string_view, Document>& documents) {
        if (archive.magic != archive_magic || archive.version != archive_version || !archive.data) return false;
        if (archive.length < header_size || std::memcmp(archive.data, magic, 4) != 0) return false;
        if (read16(archive.data + header_version) != format::version || at(header_length) != archive.length)
            return false;
        modified = text(at(header_modified));
        if (!modified || !checkDictionary(at(header_dictionary))) return false;
        // Nodes lie in the order of their list, which therefore ends.
        for (uint32_t node = at(header_first_node), last = 0; node != 0;
             last = node, node = at(node + node_next)) {
            if (node <= last || !holds(node, node_size)) return false;
            const char* path = text(at(node + node_path));
            Document document;
            if (!path || !readNode(node, document)) return false;
            documents.emplace(path, std::move(document));
        }
        return true;
    }

private:
    bool holds(uint64_t offset, uint64_t size) const { return offset + size <= archive.length; }
    uint32_t at(size_t offset) const { return read32(archive.data + offset); }

    const char* text(uint32_t offset) const {
        if (offset == 0 || !holds(offset, 1) || !std::memchr(archive.data + offset, 0, archive.length - offset))
            return nullptr;
        return reinterpret_cast<const char*>(archive.data + offset);
    }

    bool checkDictionary(uint32_t offset) {
        if (!holds(offset, dictionary_size)) return false;
        const uint8_t* start = archive.data + offset;
        uint32_t count = read16(start + dictionary_count), bytes = read32(start + dictionary_bytes);
        unsigned width = start[dictionary_width];
        if (start[0] != 1 || width < 8 || width > 16 || count + first_phrase_code > (1u << width)) return false;
        if (!holds(offset, dictionary_size + 3ull * count + bytes)) return false;
        const uint8_t* table = start + dictionary_size;
        for (uint32_t i = 0; i < count; ++i)
            if (table[i] + table[count + i] * 256u + table[2 * count + i] > bytes) return false;
        dictionary = start;
        return true;
    }

    bool readNode(uint32_t node, Document& document) {
        document.archive = &archive;
        document.type = static_cast<NodeType>(archive.data[node + node_type]);
        document.compressed = archive.data[node + node_flags] & flag_compressed;
        document.mime = text(at(node + node_mime));
        document.modified = modified;
        document.dictionary = dictionary;
        document.length = at(node + node_length);
        uint32_t stored = at(node + node_stored), content = at(node + node_content);
        if (!document.mime || !holds(content, stored)) return false;
        document.stored = {reinterpret_cast<const char*>(archive.data + content), stored};
        if (uint32_t realm = at(node + node_realm)) {
            document.realm = text(realm);
            if (!document.realm) return false;
        }
        std::string expanded;
        if (document.compressed ? !expandPhrases(dictionary, document.stored, document.length, expanded)
                                : stored != document.length)
            return false;

        uint32_t first = at(node + node_fragments), count = read16(archive.data + node + node_fragment_count);
        if (document.type == NodeType::form_target) {
            if (!holds(first, 4)) return false;
            document.form = at(first);
            return document.form < archive.form_count;
        }
        if (!holds(first, count * static_cast<uint64_t>(fragment_size))) return false;
        document.fragments.reserve(count);
        for (uint32_t i = 0; i < count; ++i) {
            const uint8_t* record = archive.data + first + i * fragment_size;
            document.fragments.push_back({read32(record + fragment_position),
                                          static_cast<Kind>(record[fragment_kind]), record[fragment_flags],
                                          read32(record + fragment_argument)});
        }
        return checkFragments(document);
    }

    // Positions rise, blocks are closed in order, and arguments name something that exists.
    bool checkFragments(const Document& document) const {
        std::vector<Kind> open;
        uint32_t position = 0;
        const FormBinding* form = nullptr;
        for (const Fragment& fragment : document.fragments) {
            if (fragment.position < position || fragment.position > document.length) return false;
            position = fragment.position;
            switch (fragment.kind) {
            case Kind::string:
            case Kind::include:
                break;
            case Kind::cookie:
                if (fragment.argument >= archive.cookie_count) return false;
                break;
            case Kind::form:
                form = formAt(fragment.argument);
                if (!form) return false;
                break;
            case Kind::field:
            case Kind::list:
                if (!form || fragment.argument >= form->count) return false;
                break;
            case Kind::repeat_start:
                if (!form || fragment.argument >= form->count) return false;
                open.push_back(Kind::repeat_end);
                break;
            case Kind::iteration_start:
                open.push_back(Kind::iteration_end);
                break;
            case Kind::condition_start:
                open.push_back(Kind::condition_end);
                break;
            case Kind::repeat_end:
            case Kind::iteration_end:
            case Kind::condition_end:
                if (open.empty() || open.back() != fragment.kind) return false;
                open.pop_back();
                break;
            default:
                return false;
            }
        }
        return open.empty();
    }

    // The form whose action is the text at `offset`: its target is a node of this archive.
    const FormBinding* formAt(uint32_t offset) const {
        const char* action = text(offset);
        if (!action) return nullptr;
        for (uint32_t node = at(header_first_node), last = 0; node > last && holds(node, node_size);
             last = node, node = at(node + node_next)) {
            const char* path = text(at(node + node_path));
            if (!path || std::strcmp(path, action) != 0) continue;
            uint32_t number = at(node + node_fragments);
            if (static_cast<NodeType>(archive.data[node + node_type]) != NodeType::form_target ||
                !holds(number, 4) || at(number) >= archive.form_count)
                return nullptr;
            return &archive.forms[at(number)];
        }
        return nullptr;
    }

    const __INTERNALARCHIVE& archive;
    const char* modified = nullptr;
    const uint8_t* dictionary = nullptr;
};

} // namespace

std::string_view Document::content(std::string& room) const {
    if (!compressed) return stored;
    room.clear();
    [[maybe_unused]] bool whole = expandPhrases(dictionary, stored, length, room);
    assert(whole);
    return room;
}

std::unordered_map<std::string_view, Document> readArchive(const __INTERNALARCHIVE& archive) {
    std::unordered_map<std::string_view, Document> documents;
    if (!ArchiveReader(archive).read(documents)) documents.clear();
    return documents;
}

const char* archiveText(const __INTERNALARCHIVE& archive, uint32_t offset) {
    return reinterpret_cast<const char*>(archive.data + offset);
}

bool expandPhrases(const uint8_t* dictionary, std::string_view stored, size_t length, std::string& out) {
    const unsigned width = dictionary[dictionary_width];
    const uint32_t count = read16(dictionary + dictionary_count);
    const uint8_t* table = dictionary + dictionary_size;
    const char* phrases = reinterpret_cast<const char*>(table + 3 * count);
    out.reserve(out.size() + length);
    const size_t end = out.size() + length;
    uint32_t bits = 0;
    unsigned held = 0;
    for (char c : stored) {
        bits |= static_cast<uint32_t>(static_cast<uint8_t>(c)) << held;
        held += 8;
        if (held < width) continue;
        uint32_t code = bits & ((1u << width) - 1);
        bits >>= width;
        held -= width;
        if (code < first_phrase_code) {
            out += static_cast<char>(code);
        } else {
            uint32_t phrase = code - first_phrase_code;
            if (phrase >= count) return false;
            out.append(phrases + table[phrase] + table[count + phrase] * 256u, table[2 * count + phrase]);
        }
        if (out.size() >= end) break;
    }
    return out.size() == end;
}

} // namespace http
