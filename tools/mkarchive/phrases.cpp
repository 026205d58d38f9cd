#include "tools/mkarchive/phrases.h"

#include "kits/http/archive_format.h"

#include <algorithm>
#include <cassert>
#include <queue>

namespace mkarchive {

namespace format = http::format;

namespace {

constexpr size_t longest_phrase = 255, phrase_room = 65536;

// Pairs of neighbours that occur most are joined, again and again, and so grow into the phrases that the texts
// have in common.
class PairJoiner {
public:
    explicit PairJoiner(const std::vector<std::string>& texts) {
        for (const std::string& text : texts) {
            for (char c : text)
                symbols.push_back(static_cast<unsigned char>(c));
            symbols.push_back(barrier); // phrases end with their text
        }
        for (uint32_t i = 0; i < symbols.size(); ++i) {
            after.push_back(i + 1);
            before.push_back(i - 1);
        }
        for (int byte = 0; byte < 256; ++byte)
            words.emplace_back(1, static_cast<char>(byte));
        for (uint32_t i = 0; i + 1 < symbols.size(); ++i)
            note(i);
    }

    std::vector<std::string> join(size_t wanted) {
        constexpr size_t worth_it = 4; // a phrase costs its text and three bytes
        while (words.size() < 256 + wanted && !queue.empty()) {
            auto [count, pair] = queue.top();
            queue.pop();
            std::vector<uint32_t>& places = pairs[pair];
            if (places.size() != count) continue; // an older entry; a newer one follows
            if (count < worth_it) break;
            int32_t left = static_cast<int32_t>(pair >> 32), right = static_cast<int32_t>(pair & 0xFFFFFFFF);
            std::string word = words[static_cast<size_t>(left)] + words[static_cast<size_t>(right)];
            std::vector<uint32_t> old = std::move(places);
            pairs.erase(pair);
            if (word.size() > longest_phrase) continue;
            auto joined = static_cast<int32_t>(words.size());
            words.push_back(std::move(word));
            for (uint32_t place : old)
                replace(place, left, right, joined);
        }
        return {words.begin() + 256, words.end()};
    }

private:
    static constexpr int32_t barrier = -1, gone = -2;

    void note(uint32_t place) {
        if (place >= symbols.size() || after[place] >= symbols.size()) return;
        int32_t left = symbols[place], right = symbols[after[place]];
        if (left < 0 || right < 0) return;
        uint64_t pair = static_cast<uint64_t>(left) << 32 | static_cast<uint32_t>(right);
        std::vector<uint32_t>& places = pairs[pair];
        places.push_back(place);
        queue.emplace(places.size(), pair);
    }

    // Places are only added to a pair's list: one that has changed since is passed over.
    void replace(uint32_t place, int32_t left, int32_t right, int32_t joined) {
        uint32_t second = after[place];
        if (symbols[place] != left || second >= symbols.size() || symbols[second] != right) return;
        symbols[place] = joined;
        symbols[second] = gone;
        after[place] = after[second];
        if (after[place] < symbols.size()) before[after[place]] = place;
        note(before[place]);
        note(place);
    }

    std::vector<int32_t> symbols;
    std::vector<uint32_t> after, before;
    std::vector<std::string> words; // of each symbol
    std::unordered_map<uint64_t, std::vector<uint32_t>> pairs;
    std::priority_queue<std::pair<size_t, uint64_t>> queue;
};

} // namespace

Phrases::Phrases(const std::vector<std::string>& texts) {
    size_t bytes = 0;
    for (const std::string& text : texts)
        bytes += text.size();
    width = bytes < 200'000 ? 11 : bytes < 1'000'000 ? 12 : 13;
    if (texts.empty()) return;

    phrases = PairJoiner(texts).join((1u << width) - format::first_phrase_code);
    // Steps on the way to longer phrases are often of no use themselves.
    std::vector<size_t> uses(phrases.size());
    index();
    for (const std::string& text : texts) {
        std::vector<int> choice = shortestParse(text);
        for (size_t at = 0; at < text.size();
             at += choice[at] < 0 ? 1 : phrases[static_cast<size_t>(choice[at])].size())
            if (choice[at] >= 0) ++uses[static_cast<size_t>(choice[at])];
    }
    std::vector<std::string> useful;
    for (size_t i = 0; i < phrases.size(); ++i)
        if (uses[i] > 1) useful.push_back(phrases[i]);
    phrases = std::move(useful);
    placePhrases();
    index();
}

// Phrases that stand within others take no room of their own.
void Phrases::placePhrases() {
    std::vector<std::string> by_length = phrases;
    std::stable_sort(by_length.begin(), by_length.end(),
                     [](const std::string& a, const std::string& b) { return a.size() > b.size(); });
    std::vector<std::string> kept;
    for (const std::string& phrase : by_length) {
        size_t found = pool.find(phrase);
        if (found == pool.npos) {
            if (pool.size() + phrase.size() > phrase_room) continue;
            found = pool.size();
            pool += phrase;
        }
        offsets.push_back(found);
        kept.push_back(phrase);
    }
    phrases = std::move(kept);
}

void Phrases::index() {
    children.clear();
    ends.assign(1, -1);
    for (size_t i = 0; i < phrases.size(); ++i) {
        uint32_t node = 0;
        for (char c : phrases[i]) {
            auto [child, added] = children.emplace(edge(node, c), ends.size());
            if (added) ends.push_back(-1);
            node = child->second;
        }
        ends[node] = static_cast<int>(i);
    }
}

// How the text is written with the fewest codes: for every position the phrase to use there, or -1 for the byte.
std::vector<int> Phrases::shortestParse(const std::string& text) const {
    std::vector<uint32_t> cost(text.size() + 1, 0);
    std::vector<int> choice(text.size(), -1);
    for (size_t at = text.size(); at-- > 0;) {
        cost[at] = cost[at + 1] + 1;
        uint32_t node = 0;
        for (size_t end = at; end < text.size();) {
            auto child = children.find(edge(node, text[end++]));
            if (child == children.end()) break;
            node = child->second;
            if (ends[node] < 0 || cost[end] + 1 >= cost[at]) continue;
            cost[at] = cost[end] + 1;
            choice[at] = ends[node];
        }
    }
    return choice;
}

std::string Phrases::dictionary() const {
    std::string out;
    size_t count = phrases.size();
    out += '\1';
    out += static_cast<char>(width);
    out += static_cast<char>(count >> 8);
    out += static_cast<char>(count);
    for (int shift = 24; shift >= 0; shift -= 8)
        out += static_cast<char>(pool.size() >> shift);
    for (size_t offset : offsets)
        out += static_cast<char>(offset);
    for (size_t offset : offsets)
        out += static_cast<char>(offset >> 8);
    for (const std::string& phrase : phrases)
        out += static_cast<char>(phrase.size());
    return out + pool;
}

std::string Phrases::compress(const std::string& text) const {
    std::string out;
    uint32_t bits = 0;
    unsigned held = 0;
    std::vector<int> choice = shortestParse(text);
    for (size_t at = 0; at < text.size();) {
        uint32_t code = static_cast<unsigned char>(text[at]);
        size_t length = 1;
        if (choice[at] >= 0) {
            code = format::first_phrase_code + static_cast<uint32_t>(choice[at]);
            length = phrases[static_cast<size_t>(choice[at])].size();
        }
        at += length;
        bits |= code << held;
        for (held += width; held >= 8; held -= 8) {
            out += static_cast<char>(bits);
            bits >>= 8;
        }
    }
    if (held > 0) out += static_cast<char>(bits);
    return out;
}

} // namespace mkarchive
