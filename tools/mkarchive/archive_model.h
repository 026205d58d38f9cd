#pragma once

// What mkarchive knows of an archive between reading its pages and writing its code.

#include "kits/http/archive.h"
#include "kits/http/archive_format.h"

#include <map>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

namespace mkarchive {

// Where something stands in the sources: for messages, and so that the C++ compiler names the page.
struct Place {
    std::string file;
    int line = 0;
};

struct Error : std::runtime_error {
    Error(const Place& place, const std::string& text)
        : std::runtime_error(place.file + ":" + std::to_string(place.line) + ": " + text) {}
};

struct Expression {
    enum Kind { text, condition, path } kind;
    std::string code;
    Place place;
};

// Expressions by their number; the same one is kept once.
class Expressions {
public:
    uint32_t add(Expression expression) {
        auto [entry, added] =
            numbers.emplace(std::pair(expression.kind, expression.code), static_cast<uint32_t>(all.size()));
        if (added) all.push_back(std::move(expression));
        return entry->second;
    }
    const std::vector<Expression>& list() const { return all; }

private:
    std::vector<Expression> all;
    std::map<std::pair<Expression::Kind, std::string>, uint32_t> numbers;
};

struct Option {
    int32_t number; // in the archive's option names
    bool selected;
};

struct Field {
    http::FieldType type;
    std::string name;
    std::optional<std::string> text; // default text or caption; of a checkbox: checked
    std::vector<Option> options;     // of radios and selects
    bool numbers = false;            // of a list
    std::string size, maximum;       // of a text
    int rows = -1;                   // index of the rows that it belongs to
    bool shown_again = false;        // a field of this name came before it
};

struct Rows {
    std::string name;
    uint32_t count;
    int32_t shown;              // expression, -1: all
    std::vector<uint32_t> told; // expressions that stand in a row as text
};

struct Form {
    std::string name, target; // C++ name, URL path
    bool open = false;        // its target asks for no password
    Place place;
    std::vector<Field> fields;
    std::vector<Rows> rows;

    // The form's table of fields is flat: options, sizes and rows have entries of their own.
    struct Entry {
        http::FieldType type;
        int field = -1, option = -1, rows = -1;
    };
    std::vector<Entry> table() const;
    uint32_t indexOf(int field, int option) const; // in the table
    uint32_t indexOfRows(int rows) const;
};

struct Fragment {
    uint32_t position;
    http::format::Kind kind;
    uint8_t flags = 0;
    uint32_t argument = 0;
    // Until the form is complete, the argument is one of these.
    int form = -1, field = -1, option = -1, rows = -1;
};

struct Document {
    std::string path, mime, content;
    bool in_realm = false;
    std::vector<Fragment> fragments;
    std::optional<Place> relative_link; // the first address in it that does not begin with "/"
};

struct Cookie {
    std::string name;
    uint32_t value; // expression
};

struct Archive {
    // From archive.conf.
    std::string name, space, realm, translate, refused;
    std::vector<std::string> includes, options;
    std::map<std::string, std::string> links;
    bool compress = true;

    std::vector<Document> documents;
    std::vector<Form> forms;
    Expressions strings, included;
    std::vector<Cookie> cookies;
    int64_t modified = 0; // of the newest source, seconds since 1970
};

// Reads the folder: archive.conf and all documents. Throws Error.
Archive readFolder(const std::string& folder);

// Adds a page or another text with directives.
void compilePage(Archive& archive, Document document, const std::string& source, const std::string& file);

// The data block, and the C++ that goes with it.
std::string dataBlock(const Archive& archive);
std::string headerCode(const Archive& archive);
std::string sourceCode(const Archive& archive, const std::string& data, const std::string& file);

} // namespace mkarchive
