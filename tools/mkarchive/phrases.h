#pragma once

// The phrase dictionary: pieces of text that documents share, each stored once and stood for by a short code.

#include <cstdint>
#include <string>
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
    std::vector<int> shortestParse(const std::string& text) const;
    static uint32_t edge(uint32_t node, char c) { return node << 8 | static_cast<unsigned char>(c); }

    unsigned width; // bits of a code
    std::vector<std::string> phrases;
    std::vector<size_t> offsets; // of the phrases in the pool
    std::string pool;
    // The phrases as a tree of letters: from a node and a letter to the next node, and which phrase ends there.
    std::unordered_map<uint32_t, uint32_t> children;
    std::vector<int> ends;
};

} // namespace mkarchive
