#pragma once

// Counts the pages of a job while it passes: in PCL and plain text by form feeds, in PostScript by its page
// comments. Anything else is one page.

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <utility>

namespace printer {

class PageCount {
public:
    void add(std::string_view data);
    int pages() const; // so far, with the page that is not ended yet

private:
    enum class Language { unknown, pcl, postscript, other };
    static const std::pair<std::string_view, Language> signatures[];
    void begin();
    void count(std::string_view data);
    void addPcl(std::string_view data);
    void addPostscript(std::string_view data);
    void addEscape(char c);
    void endParameter(char last);

    Language language_ = Language::unknown;
    int ended_ = 0;
    bool marked_ = false;      // something stands on the page that is not ended
    bool in_escape_ = false;   // within an escape sequence that takes a number
    uint64_t number_ = 0;      // that number
    uint64_t raster_left_ = 0; // bytes of binary data that follow the sequence
    char group_ = 0;           // the character that the sequence begins with
    int group_length_ = 0;     // characters of the sequence so far
    std::string tail_;         // of the data before: a comment may be cut
};

} // namespace printer
