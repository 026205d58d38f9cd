#include "tools/mkarchive/archive_model.h"

#include <algorithm>
#include <cctype>
#include <set>

namespace mkarchive {

using http::FieldType;

namespace {

constexpr char generated[] = "// Written by tools/mkarchive: change the pages, not this file.\n";

std::string quoted(const std::string& text) {
    std::string out = "\"";
    for (char c : text) {
        auto byte = static_cast<unsigned char>(c);
        if (c == '"' || c == '\\' || c == '?') { // "??" begins a trigraph
            out += '\\';
            out += c;
        } else if (byte < ' ' || byte >= 0x7F) {
            char code[8];
            std::snprintf(code, sizeof code, "\\%03o", byte);
            out += code;
        } else {
            out += c;
        }
    }
    return out + "\"";
}

std::string number(size_t value) {
    return std::to_string(value);
}

const char* memberType(const Field& field) {
    switch (field.type) {
    case FieldType::checkbox:
    case FieldType::radio:
    case FieldType::select:
        return "int32_t ";
    case FieldType::list:
        return field.numbers ? "int32_t " : "const char* ";
    case FieldType::file_handle:
        return "intptr_t ";
    default:
        return "const char* ";
    }
}

std::string optionNames(const Archive& archive, const Field& field) {
    std::string names;
    for (const Option& option : field.options)
        names += (names.empty() ? " // " : ", ") + archive.options[static_cast<size_t>(option.number - 1)];
    return names;
}

// The members of a form, or of one of its rows, with their status bytes.
std::string members(const Archive& archive, const Form& form, int rows, const std::string& indent) {
    std::string values, status;
    for (const Field& field : form.fields) {
        if (field.rows != rows || field.shown_again) continue;
        values += indent + memberType(field) + field.name + ";" + optionNames(archive, field) + "\n";
        status += (status.empty() ? "uint8_t " : ", ") + field.name;
    }
    return values + indent + "struct Status {\n" + (status.empty() ? "" : indent + "    " + status + ";\n") +
           indent + "} status;\n";
}

std::string rowType(const Rows& rows) {
    std::string name = rows.name + "_row";
    return name;
}

std::string formStruct(const Archive& archive, const Form& form) {
    std::string code = "\n// " + form.target + "\nstruct " + form.name + " {\n";
    for (size_t i = 0; i < form.rows.size(); ++i) {
        const Rows& rows = form.rows[i];
        code += "    struct " + rowType(rows) + " {\n" +
                members(archive, form, static_cast<int>(i), "        ") + "    };\n";
        code += "    http::Rows<" + rowType(rows) + ", " + number(rows.count) + "> " + rows.name + ";\n";
    }
    code += members(archive, form, -1, "    ") + "};\n";
    code += "int ewaFormServe_" + form.name + "(http::EwsContext* context, " + form.name + "* form);\n";
    code +=
        "const char* ewaFormSubmit_" + form.name + "(http::EwsContext* context, " + form.name + "* form);\n";
    return code;
}

std::set<std::string> listNames(const Archive& archive) {
    std::set<std::string> names;
    for (const Form& form : archive.forms)
        for (const Field& field : form.fields)
            if (field.type == FieldType::list) names.insert(field.name);
    return names;
}

class SourceWriter {
public:
    SourceWriter(const Archive& archive, const std::string& data, const std::string& file)
        : archive(archive), data(data), file(file) {}

    std::string write() {
        code = generated;
        size_t name = file.rfind('/') + 1; // 0 without a folder
        code += "#include \"" + file.substr(name, file.rfind('.') - name) + ".h\"\n\n";
        for (const std::string& include : archive.includes)
            code += "#include \"" + include + "\"\n";
        code += "\n#include <cstddef>\n\nnamespace " + archive.space + " {\n\nnamespace {\n";
        writeData();
        writeExpressions("emweb_string", archive.strings);
        writeExpressions("emweb_include", archive.included);
        for (const Form& form : archive.forms)
            writeFields(form);
        writeTables();
        writeRecord();
        code += "\n} // namespace " + archive.space + "\n";
        return std::move(code);
    }

private:
    void writeData() {
        constexpr size_t line = 80;
        code += "\nalignas(4) constexpr unsigned char data[] =";
        for (size_t at = 0; at < data.size(); at += line)
            code += "\n    " + quoted(data.substr(at, line));
        code += ";\n";
    }

    // The compiler speaks of an expression's own page and line when something is wrong with it.
    void writeExpressions(const char* name, const Expressions& expressions) {
        code += "\n[[maybe_unused]] const char* " + std::string(name) +
                "([[maybe_unused]] http::EwsContext* ctx, uint32_t number) {\n"
                "    using http::fragmentText;\n    switch (number) {\n";
        for (size_t i = 0; i < expressions.list().size(); ++i) {
            const Expression& expression = expressions.list()[i];
            code += "#line " + number(static_cast<size_t>(expression.place.line)) + " " +
                    quoted(expression.place.file) + "\n    case " + number(i) + ": return ";
            code += expression.kind == Expression::condition
                        ? "http::fragmentHolds(" + expression.code + ") ? http::fragment_shown : nullptr"
                        : "fragmentText(" + expression.code + ")";
            code += ";\n";
        }
        code += "#line " + number(static_cast<size_t>(std::count(code.begin(), code.end(), '\n')) + 2) + " " +
                quoted(file) + "\n";
        code += "    }\n    return nullptr;\n}\n";
    }

    void writeFields(const Form& form) {
        code += "\n";
        const std::vector<Form::Entry> entries = form.table();
        std::string table;
        for (size_t i = 0; i < entries.size(); ++i)
            table += "    " + fieldRow(form, entries, i) + "\n";
        if (table.empty()) table = "    {}\n"; // a form of plain text still has an address
        code += "constexpr http::FormField " + form.name + "_fields[] = {\n" + table + "};\n";
    }

    // One row of the field table; descriptions that it needs are written before the table.
    std::string fieldRow(const Form& form, const std::vector<Form::Entry>& entries, size_t index) {
        const Form::Entry& entry = entries[index];
        const std::string described = form.name + "_" + number(index);
        if (entry.type == FieldType::rows_end) return "{http::FieldType::rows_end},";
        if (entry.type == FieldType::rows_start) {
            const Rows& rows = form.rows[static_cast<size_t>(entry.rows)];
            const std::string type = "decltype(" + form.name + "::" + rows.name + ")";
            const std::string place = "offsetof(" + form.name + ", " + rows.name + ")";
            code += "using " + described + "_rows = " + type + ";\n";
            std::string told;
            for (const uint32_t expression : rows.told)
                told += number(expression) + ", ";
            if (!told.empty()) code += "constexpr uint32_t " + described + "_told[] = {" + told + "};\n";
            code += "constexpr http::RowsDescription " + described + " = {" + number(rows.count) + ", sizeof(" +
                    form.name + "::" + rowType(rows) + "), " + std::to_string(rows.shown) + ", " +
                    (told.empty() ? "nullptr" : described + "_told") + ", " + number(rows.told.size()) + "};\n";
            return "{http::FieldType::rows_start, &" + described + ", " + place + " + offsetof(" + described +
                   "_rows, row), " + place + " + offsetof(" + described + "_rows, posted), " +
                   quoted(rows.name) + "},";
        }
        const Field& field = form.fields[static_cast<size_t>(entry.field)];
        switch (entry.type) {
        case FieldType::option: {
            const Option& option = field.options[static_cast<size_t>(entry.option)];
            code += "constexpr http::OptionDescription " + described + " = {" + std::to_string(option.number) +
                    ", " + number(form.indexOf(entry.field, -1)) + ", " + (option.selected ? "true" : "false") +
                    "};\n";
            return "{http::FieldType::option, &" + described + "},";
        }
        case FieldType::display_size:
            return "{http::FieldType::display_size, " + quoted(field.size) + "},";
        case FieldType::maximum_length:
            return "{http::FieldType::maximum_length, " + quoted(field.maximum) + "},";
        default:
            break;
        }
        std::string descriptor = field.text ? quoted(*field.text) : "nullptr";
        if (field.type == FieldType::list) {
            code += "constexpr http::ListDescription " + described + " = {ewaFormSelect_" + field.name + ", " +
                    (field.numbers ? "true" : "false") + "};\n";
            descriptor = "&" + described;
        }
        std::string owner = form.name;
        if (field.rows >= 0) owner += "::" + rowType(form.rows[static_cast<size_t>(field.rows)]);
        return std::string("{http::FieldType::") + typeName(field.type) + ", " + descriptor + ", offsetof(" +
               owner + ", " + field.name + "), offsetof(" + owner + ", status) + offsetof(" + owner +
               "::Status, " + field.name + "), " + quoted(field.name) + "},";
    }

    static const char* typeName(FieldType type) {
        switch (type) {
        case FieldType::radio:
            return "radio";
        case FieldType::select:
            return "select";
        case FieldType::checkbox:
            return "checkbox";
        case FieldType::hidden:
            return "hidden";
        case FieldType::file_handle:
            return "file_handle";
        case FieldType::file_name:
            return "file_name";
        case FieldType::list:
            return "list";
        default:
            return "text";
        }
    }

    void writeTables() {
        if (!archive.forms.empty()) {
            code += "\nconstexpr http::FormBinding emweb_form_table[] = {\n";
            for (const Form& form : archive.forms) {
                const std::string record = "static_cast<" + form.name + "*>(record)";
                code += "    {[](http::EwsContext* context, void* record) { return ewaFormServe_" + form.name +
                        "(context, " + record +
                        "); },\n     [](http::EwsContext* context, void* record) { return ewaFormSubmit_" +
                        form.name + "(context, " + record + "); },\n     sizeof(" + form.name + "), " +
                        number(form.table().size()) + ", " + form.name + "_fields},\n";
            }
            code += "};\n";
        }
        if (!archive.options.empty()) {
            code += "\nconstexpr const char* emweb_enum_table[] = {\n";
            for (const std::string& option : archive.options)
                code += "    " + quoted(option) + ",\n";
            code += "};\n";
        }
        if (!archive.cookies.empty()) {
            code += "\nconstexpr http::Cookie emweb_cookie_tbl[] = {\n";
            for (const Cookie& cookie : archive.cookies)
                code += "    {" + quoted(cookie.name) + ", \"/\", " + number(cookie.value) + "},\n";
            code += "};\n";
        }
    }

    void writeRecord() {
        auto table = [](const char* name, size_t count) {
            return std::string("    ") + (count ? name : "nullptr") + ", " + number(count) + ",\n";
        };
        code += "\n} // namespace\n\nextern const http::__INTERNALARCHIVE " + archive.name + ";\n";
        code += "const http::__INTERNALARCHIVE " + archive.name + " = {\n";
        code += "    http::archive_magic, http::archive_version, " + builtText() +
                ",\n    emweb_string, emweb_include,\n";
        code +=
            table("emweb_form_table", archive.forms.size()) + table("emweb_enum_table", archive.options.size());
        code += "    {},\n" + table("emweb_cookie_tbl", archive.cookies.size());
        code += "    {}, data, sizeof data - 1};\n";
    }

    // The build date stands in the data block as well.
    std::string builtText() const {
        size_t at = 0;
        for (size_t i = 0; i < 4; ++i)
            at = at << 8 | static_cast<unsigned char>(data[http::format::header_date + i]);
        return quoted(data.c_str() + at);
    }

    const Archive& archive;
    const std::string& data;
    const std::string& file;
    std::string code;
};

} // namespace

std::string headerCode(const Archive& archive) {
    std::string code = std::string("#pragma once\n\n") + generated + "\n#include \"kits/http/archive.h\"\n\n";
    code += "namespace " + archive.space + " {\n\nextern const http::__INTERNALARCHIVE " + archive.name + ";\n";
    if (!archive.options.empty()) {
        code += "\n// What radio groups and selects hold: the option's place in archive.conf.\nnamespace "
                "option {\n";
        for (size_t i = 0; i < archive.options.size(); ++i)
            code += "inline constexpr int32_t " + archive.options[i] + " = " + number(i + 1) + ";\n";
        code += "}\n";
    }
    for (const Form& form : archive.forms)
        code += formStruct(archive, form);
    const std::set<std::string> lists = listNames(archive);
    if (!lists.empty()) code += "\n";
    for (const std::string& list : lists)
        code += "void* ewaFormSelect_" + list +
                "(http::EwsContext* context, http::EwsOption* option, void* iteration);\n";
    return code + "\n} // namespace " + archive.space + "\n";
}

std::string sourceCode(const Archive& archive, const std::string& data, const std::string& file) {
    return SourceWriter(archive, data, file).write();
}

} // namespace mkarchive
