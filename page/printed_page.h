#pragma once

// Text as a print job, in one of the languages that printers speak. Every page that the card itself prints goes this way.

#include "page/page.h"

#include <functional>
#include <vector>

namespace vireo {

enum PageLanguage : uint32_t {
    page_pcl = 1,
    page_text = 2,
    page_postscript = 3,
    page_plotter = 4,
    page_lidil = 5
};

struct PrintedText {
    std::string heading;
    std::vector<PageLine> lines; // in UTF-8. Of several sheets each begins with a section if it can
    int language = language_printer;
    bool names_language = true; // behind the heading
    int page = 0, pages = 0;    // "page 2 of 5" at the foot of each sheet; 0: the sheets are counted
};

// Gives the job piece by piece, until `take` returns false; then it does, too.
using TakePiece = std::function<bool(std::string_view)>;
bool renderPage(const PrintedText& text, PageLanguage language, bool with_pjl, const TakePiece& take);

} // namespace vireo
