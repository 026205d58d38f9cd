#include "page/forms.h"

#include "datastore/dm.h"
#include "texts/texts.h"

#include <cstdlib>

namespace vireo {

static bool isAbsent(const PageSection& section) {
    return section.owner && dmKeyMaxSize(section.owner) <= 0;
}

PageForm::PageForm(std::span<const PageSection* const> sections, Columns columns, int width) : width_(width) {
    for (const PageSection* each : sections) {
        const PageSection& section = *each;
        if (section.applies && !section.applies()) continue;
        int count = section.lines;
        if (section.as_long_as_it_is || isAbsent(section))
            count = std::min(count, int(write(section, language_english).count()));
        lines_.push_back({.left = {&section, title_line}});
        for (int line = 0; line < count; ++line)
            lines_.push_back({.left = {&section, line}});
        lines_.push_back({});
    }
    if (columns == Columns::two) fold();
}

bool PageForm::startsSection(int line) const {
    const Line& at = lines_[size_t(line)];
    const auto is_title = [](const Cell& cell) { return cell.section && cell.line == title_line; };
    return is_title(at.left) || (at.has_right && is_title(at.right));
}

// Of two sections that begin equally near to the middle, the later one is the first of the right column.
void PageForm::fold() {
    const int middle = (lineCount() + 1) / 2;
    int split = 0;
    for (int line = 0; line < lineCount(); ++line)
        if (startsSection(line) && std::abs(middle - line) <= std::abs(middle - split)) split = line;
    if (split == 0) return;
    const std::vector<Line> right(lines_.begin() + split, lines_.end());
    lines_.resize(size_t(std::max<int>(split, int(right.size()))));
    for (int line = split; line < lineCount(); ++line)
        lines_[size_t(line)] = {};
    for (size_t line = 0; line < right.size(); ++line) {
        lines_[line].right = right[line].left;
        lines_[line].has_right = true;
    }
}

SectionText PageForm::write(const PageSection& section, int language) const {
    SectionText text(width_, language);
    isAbsent(section) ? text.add(text_status, text.string(text_not_in_use)) : section.write(text);
    return text;
}

std::string PageForm::text(const Cell& cell, int language) const {
    if (!cell.section) return std::string(size_t(width_), ' ');
    if (cell.line == title_line)
        return formatTitle(nlsGetString(cell.section->title, language), width_, language);
    return write(*cell.section, language).line(size_t(cell.line));
}

std::string PageForm::text(int line, int gap, int language) const {
    const Line& at = lines_[size_t(line)];
    std::string result = text(at.left, language);
    if (at.has_right) result += std::string(size_t(gap), ' ') + text(at.right, language);
    return result;
}

} // namespace vireo
