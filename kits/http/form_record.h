#pragma once

// The value record of a form: filled by the serve callback and read by the page, or filled from a posted body and
// read by the submit callback.

#include "kits/http/archive.h"

#include <map>
#include <memory>
#include <set>
#include <string>
#include <string_view>

namespace http {

class FormRecord {
public:
    FormRecord(const FormBinding& form, const __INTERNALARCHIVE& archive);

    const FormBinding& form;
    const __INTERNALARCHIVE& archive; // that it belongs to
    void* data() { return bytes.get(); }

    // The status byte and the value of a field; `row`, from 1, counts for fields of repeated rows.
    uint8_t& status(const FormField& field, int row);
    template<typename Value>
    Value& value(const FormField& field, int row) {
        return *reinterpret_cast<Value*>(place(field, row) + field.value);
    }

    std::string text(const FormField& field, int row); // of its value, whatever kind it is

    // The repeated rows that a field belongs to, or null.
    const FormField* rowsOf(const FormField& field) const;

    bool hasFile(std::string_view name) const;
    static bool holdsText(const FormField& field);

    // Puts a posted value in. `value` must live as long as the record. Choices that the form does not offer are
    // ignored, and names that it does not have are kept apart.
    void post(std::string_view name, const char* value);
    void postFile(std::string_view name, const char* file_name, intptr_t handle);

    const char* hidden(std::string_view name) const; // posted beside the form's own fields, or null

    // The reader has not touched it: a field, or the start of its rows.
    void noteUntouched(const FormField& field) { untouched.insert(&field); }

    // What was typed: the text of each field that was touched, by its name in the page.
    std::map<std::string, std::string> posted();

private:
    struct Place {
        const FormField* field = nullptr;
        int row = 0;
    };
    Place find(std::string_view name) const;
    uint8_t* place(const FormField& field, int row);
    int32_t optionNumber(const FormField& choice, const char* value) const;
    void markRow(const FormField& field, int row);

    std::unique_ptr<uint8_t[]> bytes;
    std::set<const FormField*> untouched;
    std::map<std::string, const char*, std::less<>> others; // posted names that the form does not have
};

} // namespace http
