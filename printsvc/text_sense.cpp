#include "printsvc/text_sense.h"

#include <algorithm>
#include <array>
#include <utility>

namespace vireo {

namespace {

constexpr int enough = 1470; // of a job's beginning

bool autoSenseIsBinary(uint8_t byte) {
    return byte <= 6 || (byte >= 14 && byte <= 31) || byte >= 128;
}
bool isSpace(uint8_t byte) {
    return byte == '\t' || byte == '\n' || byte == '\r' || byte == ' ';
}

// How far "%!PS" has come. It counts at the start of a word only.
enum class Seen { nothing, percent, other, percent_mark_p, percent_mark };

Seen next(Seen seen, uint8_t byte) {
    if (isSpace(byte)) return Seen::nothing;
    if (seen == Seen::nothing && byte == '%') return Seen::percent;
    if (seen == Seen::percent && byte == '!') return Seen::percent_mark;
    if (seen == Seen::percent_mark && byte == 'P') return Seen::percent_mark_p;
    return Seen::other;
}

} // namespace

int autoSenseTextJob(const void* buffer, int length) {
    if (length < 4) return -1;
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    Seen seen = Seen::nothing;
    for (int i = 0; i < length; ++i) {
        const bool begins_with_mark = i == 2 && seen == Seen::percent_mark && isSpace(bytes[i]);
        const bool is_postscript = seen == Seen::percent_mark_p && bytes[i] == 'S';
        if (autoSenseIsBinary(bytes[i]) || begins_with_mark || is_postscript) return 1;
        seen = next(seen, bytes[i]);
    }
    return 0;
}

void TextSense::begin(Kind kind, std::string_view prefix) {
    forget();
    kind_ = kind;
    prefix_ = prefix;
    decided_ = is_text_ = false;
    if (kind != Kind::sensed) decide();
}

void TextSense::add(ZbufId data, int length) {
    if (decided_) return job_.add(data, length);
    held_.push_back({data, length});
    int all = 0;
    for (const Piece& piece : held_)
        all += piece.length;
    if (all >= enough) decide();
}

void TextSense::add(std::string_view data) {
    if (decided_) return job_.add(data);
    const ZbufId copy = zbufCreate();
    if (copy && zbufInsertCopy(copy, nullptr, 0, data.data(), static_cast<int>(data.size())))
        add(copy, static_cast<int>(data.size()));
    else if (copy)
        zbufDelete(copy);
}

void TextSense::end() {
    if (!decided_) decide();
}

void TextSense::forget() {
    for (const Piece& piece : std::exchange(held_, {}))
        zbufDelete(piece.chain);
    decided_ = true;
}

void TextSense::decide() {
    std::array<char, enough> start;
    int length = 0;
    for (const Piece& piece : held_) {
        const int room = std::min(piece.length, enough - length);
        length += std::max(zbufExtractCopy(piece.chain, nullptr, 0, start.data() + length, room), 0);
    }
    decided_ = true;
    is_text_ = kind_ == Kind::text || (kind_ == Kind::sensed && autoSenseTextJob(start.data(), length) == 0);
    if (is_text_) job_.add(text_preparation);
    job_.add(prefix_);
    for (const Piece& piece : std::exchange(held_, {}))
        job_.add(piece.chain, piece.length);
}

} // namespace vireo
