#include "kits/http/shown_values.h"

#include "kits/http/context.h"

#include <cstdio>
#include <cstring>
#include <span>
#include <vector>

namespace http {

namespace {

constexpr size_t sum_size = 8; // digits of each field's sum in `Shown`

const FormField* shownField(const FormBinding& form) {
    for (const FormField& field : std::span(form.fields, form.count))
        if (field.name && !std::strcmp(field.name, "Shown")) return &field;
    return nullptr;
}

// Neither rows, whose entries may have moved meanwhile, nor lists that are made at run time.
std::vector<const FormField*> comparedFields(const FormRecord& record) {
    std::vector<const FormField*> fields;
    for (const FormField& field : std::span(record.form.fields, record.form.count)) {
        const bool holds_value = field.type == FieldType::text || field.type == FieldType::checkbox ||
                                 field.type == FieldType::radio || field.type == FieldType::select;
        if (holds_value && !record.rowsOf(field)) fields.push_back(&field);
    }
    return fields;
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

std::string sumOf(std::string_view text) { // FNV-1a
    uint32_t sum = 0x811C9DC5;
    for (const char c : text)
        sum = (sum ^ static_cast<uint8_t>(c)) * 0x01000193;
    char digits[sum_size + 1];
    std::snprintf(digits, sizeof digits, "%08x", static_cast<unsigned>(sum));
    return digits;
}

// Browsers leave out a box that is not checked.
bool cameBack(FormRecord& posted, const FormField& field) {
    return field.type == FieldType::checkbox || posted.status(field, 0) & field_posted;
}

void copyValue(FormRecord& from, FormRecord& to, const FormField& field) {
    if (field.type == FieldType::text) {
        to.value<const char*>(field, 0) = from.value<const char*>(field, 0);
        return;
    }
    const int32_t number = to.value<int32_t>(field, 0) = from.value<int32_t>(field, 0);
    if (field.type == FieldType::checkbox) to.status(field, 0) = number ? field_posted : uint8_t{0};
}

} // namespace

void noteShownValues(EwsContext& context, FormRecord& form, FormRecord* posted) {
    const FormField* shown = shownField(form.form);
    if (!shown) return;
    const auto fields = comparedFields(form);
    const bool is_back = posted && &posted->form == &form.form;
    const std::string before = is_back ? posted->value<const char*>(*shown, 0) : "";
    if (is_back && before.size() != fields.size() * sum_size) return; // nobody knows what was typed
    std::string sums;
    for (size_t i = 0; i < fields.size(); ++i) {
        const std::string text = form.text(*fields[i], 0);
        const bool is_typed = is_back && cameBack(*posted, *fields[i]) && posted->text(*fields[i], 0) == text;
        sums += is_typed ? before.substr(i * sum_size, sum_size) : sumOf(text);
    }
    form.value<const char*>(*shown, 0) = context.keep(std::move(sums));
    form.status(*shown, 0) |= field_served;
}

void followPresentValues(EwsContext& context, FormRecord& posted) {
    const FormField* shown = shownField(posted.form);
    if (!shown) return;
    const auto fields = comparedFields(posted);
    std::string sums = posted.value<const char*>(*shown, 0);
    if (sums.size() != fields.size() * sum_size) return; // a program that does not send it means all values
    FormRecord present(posted.form, posted.archive);
    present.form.serve(&context, present.data());
    const auto isTouched = [&](size_t i) {
        return !cameBack(posted, *fields[i]) ||
               sumOf(posted.text(*fields[i], 0)) != sums.substr(i * sum_size, sum_size);
    };
    for (size_t i = 0; i < fields.size(); ++i) {
        const FormField& field = *fields[i];
        bool is_meant = false;
        for (size_t other = 0; other < fields.size(); ++other)
            is_meant |= belongTogether(field, *fields[other]) && isTouched(other);
        if (is_meant || !(present.status(field, 0) & field_served)) continue;
        copyValue(present, posted, field);
        sums.replace(i * sum_size, sum_size, sumOf(posted.text(field, 0)));
    }
    posted.value<const char*>(*shown, 0) = context.keep(std::move(sums));
}

} // namespace http
