#pragma once

// The phrase dictionary: pieces of text that documents share, each stored once and stood for by a short code.

#include <cstdint>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace mkarchive {

class Phrases {
public:
    // Finds the phrases that save most in these texts; none without texts.
    explicit Phrases(const std::vector<std::string>& texts);

    std::string dictionary() const; // as archive_format.h describes it
    // Longer than the text when nothing in it can be shortened.
    std::string compress(const std::string& text) const;

private:
    void placePhrases();
    void index();

    unsigned width; // bits of a code
    std::vector<std::string> phrases;
    std::vector<size_t> offsets; // of the phrases in the pool
    std::string pool;
    std::unordered_map<std::string_view, int> numbers;
    std::vector<bool> lengths; // that occur
};

} // namespace mkarchive
