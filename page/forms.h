#pragma once

// How the sections of a page are laid out: one below the other, or folded into two columns at the section that begins nearest to
// the middle.

#include "page/section.h"

#include <span>

namespace vireo {

class PageForm {
public:
    enum class Columns { one, two };

    // The sections stay the caller's.
    PageForm(std::span<const PageSection* const> sections, Columns columns, int width = column_width);

    int lineCount() const { return int(lines_.size()); }
    // From 0 on.
    std::string text(int line, int gap, int language) const;
    bool startsSection(int line) const;

private:
    struct Cell {
        const PageSection* section = nullptr; // null: a blank cell
        int line = 0;                         // of the section; `title_line` is its title
    };
    struct Line {
        Cell left, right;
        bool has_right = false;
    };
    static constexpr int title_line = -1;

    void fold();
    SectionText write(const PageSection& section, int language) const;
    std::string text(const Cell& cell, int language) const;

    int width_;
    std::vector<Line> lines_;
};

} // namespace vireo
