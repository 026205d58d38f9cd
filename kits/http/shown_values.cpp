#include "kits/http/shown_values.h"

#include "kits/http/kit.h"
#include "kits/http/page.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <span>
#include <vector>

namespace http {

namespace {

using Sum = uint32_t;
constexpr Sum empty_sum = 0x811C9DC5;
constexpr size_t sum_digits = 8;
// Of what comes back as it was typed. Its reader means it, also when he takes it back.
constexpr Sum touched_before = 0;

void add(Sum& sum, std::string_view text) { // FNV-1a
    for (const char c : text)
        sum = (sum ^ static_cast<uint8_t>(c)) * 0x01000193;
    sum = (sum ^ 0xFF) * 0x01000193; // no text has this byte: here it ends
}

// What a reader can touch: a field, or a table of rows.
struct Value {
    const FormField* field;
    Sum content = empty_sum; // of the table: its cells
    Sum told = empty_sum;    // what the page says in its rows

    bool isTable() const { return field->type == FieldType::rows_start; }
};

const RowsDescription& rowsOf(const FormField& table) {
    return *static_cast<const RowsDescription*>(table.descriptor);
}

bool holdsValue(const FormField& field) {
    switch (field.type) {
    case FieldType::text:
    case FieldType::checkbox:
    case FieldType::radio:
    case FieldType::select:
    case FieldType::list:
        return true;
    default:
        return false;
    }
}

template<class Use>
void forEachCell(const FormField& table, Use use) {
    for (int row = 1; row <= static_cast<int>(rowsOf(table).rows); ++row)
        for (const FormField* cell = &table + 1; cell->type != FieldType::rows_end; ++cell)
            if (holdsValue(*cell)) use(*cell, row);
}

std::vector<Value> valuesOf(FormRecord& record) {
    std::vector<Value> values;
    for (const FormField& field : std::span(record.form.fields, record.form.count)) {
        const bool is_table = field.type == FieldType::rows_start;
        if (!is_table && (!holdsValue(field) || record.rowsOf(field))) continue;
        Value& value = values.emplace_back(Value{&field});
        if (is_table)
            forEachCell(field,
                        [&](const FormField& cell, int row) { add(value.content, record.text(cell, row)); });
        else
            add(value.content, record.text(field, 0));
    }
    return values;
}

// A list that is made at run time holds the option that it shows as chosen.
void chooseOption(EwsContext& context, FormRecord& record, const FormField& field) {
    forEachOption(context, field, [&](const EwsOption& option) {
        if (!option.selected) return;
        if (static_cast<const ListDescription*>(field.descriptor)->numbers)
            record.value<int32_t>(field, 0) = *static_cast<const int32_t*>(option.value);
        else
            record.value<const char*>(field, 0) = context.keep(static_cast<const char*>(option.value));
        record.status(field, 0) |= field_served;
    });
}

// The form with what is in force, whatever was typed into its page.
struct Present {
    Present(EwsContext& context, const FormRecord& form) : record(form.form, form.archive) {
        context.compares = true;
        record.form.serve(&context, record.data());
        for (const FormField& field : std::span(record.form.fields, record.form.count))
            if (field.type == FieldType::list && !record.rowsOf(field)) chooseOption(context, record, field);
        values = valuesOf(record);
        for (Value& value : values)
            if (value.isTable()) readRows(context, value);
        context.compares = false;
    }

    void readRows(EwsContext& context, Value& table) const {
        const RowsDescription& rows = rowsOf(*table.field);
        const int outer = context.repetition;
        const int shown = shownRows(context, record.archive, rows);
        for (context.repetition = 1; context.repetition <= shown; ++context.repetition)
            for (const uint32_t expression : std::span(rows.told, rows.told_count)) {
                const char* text = record.archive.emweb_string(&context, expression);
                add(table.told, text ? text : "");
            }
        context.repetition = outer;
    }

    FormRecord record;
    std::vector<Value> values;
};

std::string digitsOf(Sum sum) {
    char digits[sum_digits + 1];
    std::snprintf(digits, sizeof digits, "%08x", static_cast<unsigned>(sum));
    return digits;
}

// The sums in the order of the form. Empty unless it is of such a form.
std::vector<Value> readShown(std::string_view text, std::vector<Value> values) {
    const auto next = [&](Sum& sum) {
        sum = static_cast<Sum>(std::strtoul(std::string(text.substr(0, sum_digits)).c_str(), nullptr, 16));
        text.remove_prefix(sum_digits);
    };
    const auto tables = static_cast<size_t>(std::ranges::count_if(values, &Value::isTable));
    if (text.size() != (values.size() + tables) * sum_digits) return {};
    for (Value& value : values) {
        next(value.content);
        if (value.isTable()) next(value.told);
    }
    return values;
}

// Whether who touches one of them means both: a field itself, or "Port1" and "Port2".
bool belongTogether(const FormField& one, const FormField& other) {
    const auto nameOfList = [](std::string_view name) {
        return name.substr(0, name.find_last_not_of("0123456789") + 1);
    };
    const bool are_texts = one.type == FieldType::text && other.type == FieldType::text;
    return &one == &other || (are_texts && std::strlen(one.name) == std::strlen(other.name) &&
                              nameOfList(one.name) == nameOfList(other.name));
}

// Browsers leave out a box that is not checked.
bool cameBack(FormRecord& posted, const FormField& field) {
    return field.type == FieldType::checkbox || field.type == FieldType::rows_start ||
           posted.status(field, 0) & field_posted;
}

void copyValue(FormRecord& from, FormRecord& to, const FormField& field, int row) {
    if (from.holdsText(field)) {
        to.value<const char*>(field, row) = from.value<const char*>(field, row);
        return;
    }
    const int32_t number = to.value<int32_t>(field, row) = from.value<int32_t>(field, row);
    if (field.type == FieldType::checkbox) to.status(field, row) = number ? field_posted : uint8_t{0};
}

} // namespace

std::string hiddenFields(EwsContext& context, FormRecord& form) {
    if (!kit().hooks.ewaFormPosted) return ""; // nobody would ask
    std::string sums;
    const Present present(context, form);
    const std::vector<Value> served = valuesOf(form);
    for (size_t i = 0; i < served.size(); ++i) {
        const Value& value = present.values[i];
        const bool is_as_typed = value.field->type != FieldType::list && served[i].content != value.content;
        sums += value.isTable() ? digitsOf(value.content) + digitsOf(value.told)
                                : digitsOf(is_as_typed ? touched_before : value.content);
    }
    std::map<std::string, std::string> fields;
    if (kit().hooks.ewaFormFields) fields = kit().hooks.ewaFormFields(&context);
    fields.emplace("Shown", std::move(sums));
    std::string html;
    for (const auto& [name, value] : fields)
        html += "\n<input type=\"hidden\" name=\"" + name + "\" value=\"" + escapeHtml(value) + "\">";
    return html;
}

bool ewsKeepUntouched(EwsContext* context, bool tables_alone) {
    FormRecord& posted = *context->record;
    const char* shown = posted.hidden("Shown");
    if (!shown) return true;
    const std::vector<Value> typed = valuesOf(posted), before = readShown(shown, typed);
    if (before.empty()) return true;
    Present present(*context, posted);
    const auto isTouched = [&](size_t i) {
        return !cameBack(posted, *typed[i].field) || typed[i].content != before[i].content;
    };
    for (size_t i = 0; i < typed.size(); ++i) {
        const Value& now = present.values[i];
        const bool is_as_shown = now.content == before[i].content && now.told == before[i].told;
        if (now.isTable() && isTouched(i) && !is_as_shown) return false;
    }
    for (size_t i = 0; i < typed.size(); ++i) {
        const FormField& field = *typed[i].field;
        bool is_meant = false;
        for (size_t other = 0; other < typed.size(); ++other)
            is_meant |= belongTogether(field, *typed[other].field) && isTouched(other);
        const bool is_served = typed[i].isTable() || present.record.status(field, 0) & field_served;
        if (is_meant || !is_served || (tables_alone && !typed[i].isTable())) continue;
        posted.noteUntouched(field);
        if (typed[i].isTable())
            forEachCell(field,
                        [&](const FormField& cell, int row) { copyValue(present.record, posted, cell, row); });
        else
            copyValue(present.record, posted, field, 0);
    }
    return true;
}

} // namespace http
