#include "tools/mkarchive/archive_model.h"
#include "tools/mkarchive/phrases.h"

#include <cassert>
#include <ctime>
#include <map>

namespace mkarchive {

namespace format = http::format;
using http::FieldType;

// ------------------------------------------------------------------------------------------------- form tables

std::vector<Form::Entry> Form::table() const {
    std::vector<Entry> entries;
    auto addRows = [&](int rows) {
        if (rows >= 0) entries.push_back({FieldType::rows_start, -1, -1, rows});
    };
    int open = -1;
    std::vector<bool> written(rows.size());
    for (size_t i = 0; i < fields.size(); ++i) {
        const Field& field = fields[i];
        if (field.rows != open) {
            if (open >= 0) entries.push_back({FieldType::rows_end});
            addRows(open = field.rows);
            if (open >= 0) written[static_cast<size_t>(open)] = true;
        }
        int index = static_cast<int>(i);
        entries.push_back({field.type, index});
        for (size_t option = 0; option < field.options.size(); ++option)
            entries.push_back({FieldType::option, index, static_cast<int>(option)});
        if (!field.size.empty()) entries.push_back({FieldType::display_size, index});
        if (!field.maximum.empty()) entries.push_back({FieldType::maximum_length, index});
    }
    if (open >= 0) entries.push_back({FieldType::rows_end});
    for (size_t i = 0; i < rows.size(); ++i) { // rows that only show something
        if (written[i]) continue;
        addRows(static_cast<int>(i));
        entries.push_back({FieldType::rows_end});
    }
    return entries;
}

uint32_t Form::indexOf(int field, int option) const {
    const std::vector<Entry> entries = table();
    for (uint32_t i = 0; i < entries.size(); ++i)
        if (entries[i].field == field && entries[i].option == option) return i;
    assert(false);
    return 0;
}

uint32_t Form::indexOfRows(int wanted) const {
    const std::vector<Entry> entries = table();
    for (uint32_t i = 0; i < entries.size(); ++i)
        if (entries[i].type == FieldType::rows_start && entries[i].rows == wanted) return i;
    assert(false);
    return 0;
}

// -------------------------------------------------------------------------------------------------- data block

namespace {

class DataWriter {
public:
    explicit DataWriter(const Archive& archive) : archive(archive) {}

    std::string write() {
        std::vector<std::string> texts;
        for (const Document& document : archive.documents)
            if (archive.compress && document.mime.starts_with("text/")) texts.push_back(document.content);
        Phrases phrases(texts);

        block.resize(format::header_size);
        block += phrases.dictionary();
        put(format::header_dictionary, format::header_size);
        block.replace(0, 4, format::magic);
        block[format::header_version] = format::version >> 8;
        block[format::header_version + 1] = format::version & 0xFF;
        put(format::header_name, text(archive.name));
        put(format::header_date, text(date("%a, %d %b %Y %H:%M:%S GMT")));
        put(format::header_date_850, text(date("%A, %d-%b-%y %H:%M:%S GMT")));
        put(format::header_modified, text(date("%a, %d %b %Y %H:%M:%S GMT")));

        last_link = format::header_first_node;
        for (const Document& document : archive.documents)
            writeDocument(document, phrases);
        for (size_t i = 0; i < archive.forms.size(); ++i)
            writeTarget(archive.forms[i], static_cast<uint32_t>(i));
        for (const auto& [path, target] : archive.links) {
            Node node{path, format::NodeType::link, "text/html;charset=utf-8"};
            node.content = target;
            node.length = target.size();
            add(node);
        }
        put(format::header_length, block.size());
        return std::move(block);
    }

private:
    struct Node {
        std::string path;
        format::NodeType type;
        std::string mime;
        bool in_realm = false, compressed = false;
        size_t fragment_count = 0, fragments = 0, length = 0;
        std::string content;
    };

    void put(size_t at, size_t number) {
        for (int shift = 24; shift >= 0; shift -= 8)
            block[at++] = static_cast<char>(number >> shift);
    }

    size_t text(const std::string& value) {
        auto [entry, added] = texts.emplace(value, block.size());
        if (added) block.append(value).push_back('\0');
        return entry->second;
    }

    std::string date(const char* form) const {
        std::time_t time = archive.modified;
        char out[64];
        std::strftime(out, sizeof out, form, std::gmtime(&time));
        return out;
    }

    void add(const Node& node) {
        size_t path = text(node.path), mime = text(node.mime), realm = node.in_realm ? text(archive.realm) : 0;
        size_t at = block.size();
        block.resize(at + format::node_size);
        put(last_link, at);
        last_link = at + format::node_next;
        put(at + format::node_path, path);
        block[at + format::node_type] = static_cast<char>(node.type);
        block[at + format::node_flags] = node.compressed ? format::flag_compressed : 0;
        block[at + format::node_fragment_count] = static_cast<char>(node.fragment_count >> 8);
        block[at + format::node_fragment_count + 1] = static_cast<char>(node.fragment_count);
        put(at + format::node_fragments, node.fragments);
        put(at + format::node_mime, mime);
        put(at + format::node_realm, realm);
        put(at + format::node_length, node.length);
        put(at + format::node_stored, node.content.size());
        put(at + format::node_content, at + format::node_size);
        block += node.content;
    }

    void writeDocument(const Document& document, const Phrases& phrases) {
        Node node{document.path, format::NodeType::document, document.mime, document.in_realm};
        std::vector<uint32_t> arguments;
        for (const Fragment& fragment : document.fragments)
            arguments.push_back(argument(fragment));
        node.fragment_count = arguments.size();
        if (arguments.size() > 0xFFFF) throw Error({document.path, 1}, "too many directives");
        node.fragments = block.size();
        for (size_t i = 0; i < arguments.size(); ++i) {
            const Fragment& fragment = document.fragments[i];
            size_t at = block.size();
            block.resize(at + format::fragment_size);
            put(at + format::fragment_position, fragment.position);
            block[at + format::fragment_kind] = static_cast<char>(fragment.kind);
            block[at + format::fragment_flags] = static_cast<char>(fragment.flags);
            put(at + format::fragment_argument, arguments[i]);
        }
        node.length = document.content.size();
        node.content = phrases.compress(document.content);
        node.compressed = node.content.size() < document.content.size();
        if (!node.compressed) node.content = document.content;
        add(node);
    }

    uint32_t argument(const Fragment& fragment) {
        if (fragment.form < 0) return fragment.argument;
        const Form& form = archive.forms[static_cast<size_t>(fragment.form)];
        if (fragment.kind == format::Kind::form) return static_cast<uint32_t>(text(form.target));
        return fragment.rows >= 0 ? form.indexOfRows(fragment.rows)
                                  : form.indexOf(fragment.field, fragment.option);
    }

    void writeTarget(const Form& form, uint32_t number) {
        Node node{form.target, format::NodeType::form_target, "text/html;charset=utf-8",
                  !archive.realm.empty() && !form.open};
        node.fragments = block.size();
        block.resize(block.size() + 4);
        put(node.fragments, number);
        add(node);
    }

    const Archive& archive;
    std::string block;
    std::map<std::string, size_t> texts;
    size_t last_link = 0;
};

} // namespace

std::string dataBlock(const Archive& archive) {
    return DataWriter(archive).write();
}

} // namespace mkarchive
