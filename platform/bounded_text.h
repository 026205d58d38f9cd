#pragma once

// Text that is put together in memory which is there already: it never allocates, and what finds no room is cut.
//
//     char line[80];
//     BoundedText text(line, sizeof line);
//     text.print("port %d: ", port).add(name);

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace vireo {

class BoundedText {
public:
    BoundedText(char* buffer, size_t size) : buffer_(buffer), size_(size) { terminate(); }

    BoundedText& add(std::string_view text) {
        if (const size_t room = this->room()) {
            std::memcpy(buffer_ + wanted_, text.data(), std::min(room, text.size()));
        }
        wanted_ += text.size();
        terminate();
        return *this;
    }

    BoundedText& print(const char* format, ...) __attribute__((format(printf, 2, 3))) {
        va_list arguments;
        va_start(arguments, format);
        vprint(format, arguments);
        va_end(arguments);
        return *this;
    }
    BoundedText& vprint(const char* format, va_list arguments) {
        const size_t start = length();
        const int more = std::vsnprintf(size_ ? buffer_ + start : nullptr, size_ - start, format, arguments);
        wanted_ += more > 0 ? static_cast<size_t>(more) : 0;
        return *this;
    }

    // Puts a carriage return in front of each line feed that has none.
    void endLinesWithReturn() {
        const std::string_view text = view();
        const auto needs = [&](size_t at) { return text[at] == '\n' && (at == 0 || text[at - 1] != '\r'); };
        size_t more = 0;
        for (size_t at = 0; at < text.size(); ++at)
            more += needs(at);
        const size_t longer = text.size() + more;
        // From the end, so that nothing is overwritten before it has moved.
        for (size_t from = text.size(), to = longer; to > from;) {
            const bool return_too = needs(--from);
            put(--to, buffer_[from]);
            if (return_too) put(--to, '\r');
        }
        wanted_ = longer;
        terminate();
    }

    const char* text() const { return size_ ? buffer_ : ""; } // always terminated
    std::string_view view() const { return {text(), length()}; }
    size_t length() const { return size_ ? std::min(wanted_, size_ - 1) : 0; }
    // The length that it would have with room for all; a size of 0 just measures
    size_t wanted() const { return wanted_; }
    bool isCut() const { return wanted_ > length(); }
    void clear() {
        wanted_ = 0;
        terminate();
    }

private:
    void put(size_t at, char character) {
        if (at + 1 < size_) buffer_[at] = character;
    }
    size_t room() const { return wanted_ + 1 < size_ ? size_ - 1 - wanted_ : 0; }
    void terminate() {
        if (size_) buffer_[length()] = 0;
    }

    char* buffer_;
    size_t size_;
    size_t wanted_ = 0;
};

} // namespace vireo
