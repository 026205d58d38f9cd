#include "page/pages.h"

#include "datastore/dm.h"
#include "page/forms.h"
#include "page/page.h"
#include "settings/printer.h"
#include "texts/texts.h"

#include <cstring>

namespace vireo {

namespace {

constexpr int security_pages = 3;
constexpr int wide_column = 92,
              security_column = 55;     // of lists; of certificates where they have a page's width
constexpr int text_printer_column = 74; // what a printer of plain text has beside its margin

const PageSet* page_set = nullptr;

using Columns = PageForm::Columns;
using Sections = std::vector<const PageSection*>;

Sections operator+(std::span<const PageSection* const> a, std::span<const PageSection* const> b) {
    Sections both(a.begin(), a.end());
    both.insert(both.end(), b.begin(), b.end());
    return both;
}

// A page is one form, or two where a wide list follows.
std::vector<PageForm> formsOf(PageKind kind, Columns columns) {
    std::vector<PageForm> forms;
    const bool below = columns == Columns::one;
    const int whole_line = below ? text_printer_column : wide_column;
    const auto add = [&](std::span<const PageSection* const> sections, int width = column_width) {
        if (!sections.empty())
            forms.emplace_back(sections, width == whole_line ? Columns::one : columns, width);
    };
    switch (kind) {
    case PageKind::all:
        add(page_set->configuration + page_set->protocols);
        break;
    case PageKind::configuration:
        add(page_set->configuration);
        break;
    case PageKind::protocols:
        add(page_set->protocols);
        break;
    case PageKind::security:
        add(page_set->security, below ? security_column : column_width);
        add(page_set->dot1x_log, whole_line);
        break;
    case PageKind::services:
        add(page_set->firewall);
        add(page_set->services, whole_line);
        break;
    case PageKind::rules:
        add(page_set->rules, whole_line);
        break;
    }
    return forms;
}

// A printer of plain text gets its security pages without numbers.
std::string heading(PageKind kind, int language) {
    constexpr uint32_t only_text = 2;
    const auto security = [&](int page) {
        return dmGetUint32D(key_languages, 0) == only_text
                   ? nlsGetString(text_security_page, language)
                   : nlsGetIntMessage(text_security_page_of, language, encoding_utf8, page, security_pages);
    };
    switch (kind) {
    case PageKind::protocols:
        return nlsGetString(text_protocol_page, language);
    case PageKind::security:
        return security(1);
    case PageKind::services:
        return security(2);
    case PageKind::rules:
        return security(3);
    default:
        return nlsGetString(text_configuration_page, language);
    }
}

int cpDmGetIndex(void*, void* buffer, Key, int, int) {
    const uint32_t lines = uint32_t(formsOf(PageKind::all, Columns::one).front().lineCount());
    std::memcpy(buffer, &lines, sizeof lines);
    return 0;
}

} // namespace

std::optional<PageLine> configPageGetLine(PageKind kind, int line, int gap, int language) {
    if (!page_set || line < 0) return {};
    const std::vector<PageForm> forms = formsOf(kind, gap == one_column ? Columns::one : Columns::two);
    if (forms.empty()) return {};
    if (line == 0) return PageLine{.text = heading(kind, language), .is_heading = true};
    --line;
    for (const PageForm& form : forms) {
        if (line < form.lineCount())
            return PageLine{.text = form.text(line, gap, language), .starts_section = form.startsSection(line)};
        line -= form.lineCount();
    }
    return {};
}

int vireo_pageInit(const PageSet& pages) {
    page_set = &pages;
    return dmCreateUint32(cKeyConfigPageIndex, cpDmGetIndex, nullptr, nullptr, 0, nullptr);
}

} // namespace vireo
