#include "kits/http/shown_values.h"

#include "kits/http/kit.h"
#include "kits/http/page.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <vector>

namespace http {

namespace {

using Sum = uint32_t;
constexpr Sum empty_sum = 0x811C9DC5;
constexpr size_t sum_digits = 8;

void add(Sum& sum, std::string_view text) { // FNV-1a
    for (const char c : text)
        sum = (sum ^ static_cast<uint8_t>(c)) * 0x01000193;
    sum = (sum ^ 0xFF) * 0x01000193; // no text has this byte: here it ends
}

const RowsDescription& rowsOf(const FormField& table) {
    return *static_cast<const RowsDescription*>(table.descriptor);
}

bool isTable(const FormField& field) {
    return field.type == FieldType::rows_start;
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

// What a reader can touch: fields, and tables of rows.
std::vector<const FormField*> controlsOf(const FormRecord& record) {
    std::vector<const FormField*> controls;
    for (const FormField& field : std::span(record.form.fields, record.form.count))
        if (isTable(field) || (holdsValue(field) && !record.rowsOf(field))) controls.push_back(&field);
    return controls;
}

Sum valueOf(FormRecord& record, const FormField& control) { // of a table: all its cells
    Sum sum = empty_sum;
    if (isTable(control))
        forEachCell(control, [&](const FormField& cell, int row) { add(sum, record.text(cell, row)); });
    else
        add(sum, record.text(control, 0));
    return sum;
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

// The form with what is in force. As long as this lives, what was typed into its page does not count.
class Present {
public:
    Present(EwsContext& context, const FormRecord& form) : record(form.form, form.archive), context(context) {
        context.compares = true;
        record.form.serve(&context, record.data());
        for (const FormField* control : controlsOf(record))
            if (control->type == FieldType::list) chooseOption(context, record, *control);
    }
    ~Present() { context.compares = false; }
    Present(const Present&) = delete;

    Sum toldIn(const FormField& table) const { // what the page says in its rows, beside their fields
        Sum sum = empty_sum;
        const RowsDescription& rows = rowsOf(table);
        const int outer = context.repetition;
        const int shown = shownRows(context, record.archive, rows);
        for (context.repetition = 1; context.repetition <= shown; ++context.repetition)
            for (const uint32_t expression : std::span(rows.told, rows.told_count)) {
                const char* text = record.archive.emweb_string(&context, expression);
                add(sum, text ? text : "");
            }
        context.repetition = outer;
        return sum;
    }

    FormRecord record;

private:
    EwsContext& context;
};

// ------------------------------------------------------------------------------------------------------ the field `Shown`

// In the order of the form, for each control the sum of its value, and for a table that of what is told in it.
// This stands for a value that the page shows as it was typed, not as it is: its reader means it, also when he takes it back.
constexpr std::string_view as_typed = "as-typed";
static_assert(as_typed.size() == sum_digits);

std::string digitsOf(Sum sum) {
    char digits[sum_digits + 1];
    std::snprintf(digits, sizeof digits, "%08x", static_cast<unsigned>(sum));
    return digits;
}

std::string shownValues(EwsContext& context, FormRecord& page) {
    std::string all;
    Present present(context, page);
    for (const FormField* control : controlsOf(page)) {
        const Sum value = valueOf(present.record, *control);
        const bool may_be_typed = !isTable(*control) && control->type != FieldType::list;
        all += may_be_typed && valueOf(page, *control) != value ? as_typed : digitsOf(value);
        if (isTable(*control)) all += digitsOf(present.toldIn(*control));
    }
    return all;
}

// A control that came back, with its value as the page showed it, as it was typed, and as it is now.
struct Posted {
    const FormField* field;
    std::optional<Sum> shown; // none: as typed
    Sum typed, now;
    bool is_left_out;                // by a program
    Sum told_then = 0, told_now = 0; // in a table's rows

    bool isTouched() const { return is_left_out || typed != shown; }
    bool isOutdated() const { return now != shown || told_now != told_then; }
};

// Empty unless `shown` is of such a form.
std::vector<Posted> readPosted(FormRecord& form, std::string_view shown, Present& present) {
    const std::vector<const FormField*> controls = controlsOf(form);
    const auto tables =
        static_cast<size_t>(std::ranges::count_if(controls, [](auto* each) { return isTable(*each); }));
    if (shown.size() != (controls.size() + tables) * sum_digits) return {};
    const auto next = [&]() -> std::optional<Sum> {
        const std::string digits(shown.substr(0, sum_digits));
        shown.remove_prefix(sum_digits);
        if (digits == as_typed) return {};
        return static_cast<Sum>(std::strtoul(digits.c_str(), nullptr, 16));
    };
    std::vector<Posted> all;
    for (const FormField* control : controls) {
        // Browsers leave out a box that is not checked.
        const bool always_comes = control->type != FieldType::checkbox && !isTable(*control);
        Posted& posted = all.emplace_back(Posted{
            .field = control,
            .shown = next(),
            .typed = valueOf(form, *control),
            .now = valueOf(present.record, *control),
            .is_left_out = always_comes && !(form.status(*control, 0) & field_posted),
        });
        if (!isTable(*control)) continue;
        posted.told_then = next().value_or(0);
        posted.told_now = present.toldIn(*control);
    }
    return all;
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

void copyValue(FormRecord& from, FormRecord& to, const FormField& field, int row) {
    if (from.holdsText(field)) {
        to.value<const char*>(field, row) = from.value<const char*>(field, row);
        return;
    }
    const int32_t number = to.value<int32_t>(field, row) = from.value<int32_t>(field, row);
    if (field.type == FieldType::checkbox) to.status(field, row) = number ? field_posted : uint8_t{0};
}

void takeOver(FormRecord& from, FormRecord& to, const FormField& control) {
    to.noteUntouched(control);
    if (isTable(control))
        forEachCell(control, [&](const FormField& cell, int row) { copyValue(from, to, cell, row); });
    else
        copyValue(from, to, control, 0);
}

} // namespace

std::string hiddenFields(EwsContext& context, FormRecord& form) {
    if (!kit().hooks.ewaFormPosted) return ""; // nobody would ask
    std::string shown = shownValues(context, form);
    std::map<std::string, std::string> fields;
    if (kit().hooks.ewaFormFields) fields = kit().hooks.ewaFormFields(&context);
    fields.emplace("Shown", std::move(shown));
    std::string html;
    for (const auto& [name, value] : fields)
        html += "\n<input type=\"hidden\" name=\"" + name + "\" value=\"" + escapeHtml(value) + "\">";
    return html;
}

bool ewsKeepUntouched(EwsContext* context, Untouched untouched) {
    FormRecord& form = *context->record;
    const char* shown = form.hidden("Shown");
    if (!shown) return true;
    Present present(*context, form);
    const std::vector<Posted> all = readPosted(form, shown, present);
    if (std::ranges::any_of(all, [](const Posted& each) {
            return isTable(*each.field) && each.isTouched() && each.isOutdated();
        }))
        return false;
    for (const Posted& posted : all) {
        const FormField& field = *posted.field;
        const bool is_meant = std::ranges::any_of(
            all, [&](const Posted& other) { return other.isTouched() && belongTogether(field, *other.field); });
        const bool has_present = isTable(field) || present.record.status(field, 0) & field_served;
        const bool follows = isTable(field) || untouched == Untouched::stays_as_it_is;
        if (!is_meant && has_present && follows) takeOver(present.record, form, field);
    }
    return true;
}

} // namespace http
