#pragma once

// What each printer language does with a page: where a line stands, and how one ends. Texts are in the printer's character set.

#include "page/printed_page.h"

#include <memory>

namespace vireo {

struct PageMeasures { // in 1/72 inch; a page has 792
    int top = 54, bottom = 54, title = 12, line = 9;
};

class PageRenderer {
public:
    PageRenderer(PageMeasures measures, bool with_pjl) : measures_(measures), with_pjl_(with_pjl) {}
    virtual ~PageRenderer() = default;

    const PageMeasures& measures() const { return measures_; }
    virtual int encoding(int language) const; // of the texts that it gets

    virtual std::string start(const std::string& heading, const std::string& language_name) = 0;
    virtual std::string line(std::string_view text) = 0;
    virtual std::string title(std::string_view text) { return line(text); } // of a part of the page
    virtual std::string skip(int lines);                                    // to the foot of the page
    virtual std::string nextPage() = 0;
    virtual std::string end() = 0;

protected:
    bool withPjl() const { return with_pjl_; }

private:
    const PageMeasures measures_;
    const bool with_pjl_;
};

std::unique_ptr<PageRenderer> pclRenderer(bool with_pjl, int printer_language);
std::unique_ptr<PageRenderer> textRenderer(bool with_pjl);
std::unique_ptr<PageRenderer> postscriptRenderer(bool with_pjl);
std::unique_ptr<PageRenderer> plotterRenderer(bool with_pjl);
std::unique_ptr<PageRenderer> lidilRenderer();

// Sequences that several languages use
inline constexpr char universal_exit[] = "\x1B%-12345X", pjl_job_reset[] = "\x1B%-12345X@PJL JOB\n@PJL RESET\n",
                      pjl_end_of_job[] = "\x1B%-12345X@PJL EOJ\n\x1B%-12345X",
                      printer_reset[] = "\x1B"
                                        "E";

} // namespace vireo
