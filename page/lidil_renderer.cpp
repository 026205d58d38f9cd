// LIDIL, for inkjet printers that want to be told where their head goes: each line of text is one sweep of it, cut into bands of 16
// columns of dots, each of them compressed.

#include "page/dot_font.h"
#include "page/renderer.h"
#include "texts/utf8.h"

#include <algorithm>
#include <array>
#include <vector>

namespace vireo {

namespace {

constexpr int band_rows = 104, band_columns = 16, bands_in_a_sweep = 150;
using Band = std::array<uint16_t, band_rows>; // the highest bit is the leftmost column

// Each command stands between two dollar signs; its length follows the first.
using Bytes = std::string_view;
constexpr Bytes start_job{"\x24\x00\x10\x00\x00\x00\x00\x00\x00\x00\x00\x01\x34\x56\x78\x24", 16},
    end_job{"\x24\x00\x10\x00\x00\x00\x00\x00\x00\x00\x01\x01\x34\x56\x78\x24", 16},
    load_page{"\x24\x00\x22\x00\x00\x01\x00\x00\x00\x00\x00\x00\x00\x00\x00\x00\x00\x4B\x00\x00\x00\x62\x70\x00"
              "\x00\x00\x00\x00"
              "\x01\x00\x00\x00\x00\x24",
              34},
    eject_page{"\x24\x00\x10\x00\x00\x02\x00\x00\x00\x00\x00\x00\x00\x01\x0C\x24", 16},
    print_sweep{"\x24\x00\x3D\x00\x00\x03\x00\x00\x00\x00\x00\x00\x79\xE0\x00\x00\x00\x00\x00\x00\x02\xEE\x00"
                "\x00\x00\x00\x00\x01"
                "\x1E\x00\x01\x00\x00\x00\x00\x00\x00\x4A\xF8\x00\x00\x00\x00\x00\x00\x4A\xF8\x01\x2C\x04\xB0"
                "\x01\x2C\x01\x2C\x00"
                "\x01\x01\xA0\x00\x24",
                61};
constexpr size_t sweep_position_at = 14;

void append(std::string& to, unsigned value, int bytes) {
    while (bytes-- > 0)
        to += char(value >> 8 * bytes);
}

// ---------------------------------------------------------------------------------------------------------- compression

// Runs of words, each behind a header of its kind and its length less one.
enum RunKind : unsigned { run_zeros = 0x1000, run_ones = 0x2000, run_repeat = 0x3000, run_literal = 0x4000 };

class Compressor {
public:
    // "" when it does not pay.
    std::string operator()(const Band& band) {
        constexpr int worth_a_run = 6;
        for (size_t at = 0; at < band.size();) {
            size_t end = at + 1;
            while (end < band.size() && band[end] == band[at])
                ++end;
            if (end - at >= worth_a_run) {
                flushCopy(band);
                repeat(band[at], unsigned(end - at));
                literal_ = end;
            }
            literal_end_ = at = end;
        }
        flushCopy(band);
        return output_.size() < sizeof(Band) * 90 / 100 ? std::move(output_) : "";
    }

private:
    void flushCopy(const Band& band) {
        if (literal_end_ <= literal_) return;
        append(output_, run_literal | unsigned(literal_end_ - literal_ - 1), 2);
        for (; literal_ < literal_end_; ++literal_)
            append(output_, band[literal_], 2);
    }
    void repeat(uint16_t word, unsigned count) {
        const RunKind kind = word == 0 ? run_zeros : word == 0xFFFF ? run_ones : run_repeat;
        append(output_, kind | (count - 1), 2);
        if (kind == run_repeat) append(output_, word, 2);
    }

    std::string output_;
    size_t literal_ = 0, literal_end_ = 0; // words that wait to be written as they are
};

// -------------------------------------------------------------------------------------------------------------- the page

// An accented letter is drawn without its accent.
char plainLetter(uint16_t code_point) {
    constexpr char latin[] = "AAAAAAACEEEEIIIIDNOOOOO OUUUUYPsaaaaaaaceeeeiiiidnooooo ouuuuypy"; // from U+00C0
    constexpr uint16_t first = 0xC0;
    if (code_point < 0x80) return char(code_point);
    return code_point >= first && code_point < first + sizeof latin - 1 ? latin[code_point - first] : ' ';
}

class LidilCfg final : public PageRenderer {
public:
    LidilCfg() : PageRenderer({.top = 36, .title = 18, .line = 12}, false) {}

    int encoding(int) const override { return encoding_utf8; }

    std::string start(const std::string& heading, const std::string& language_name) override {
        constexpr int title_scale = 4;
        position_ = measures().top;
        std::string job(start_job);
        job += load_page;
        job += imageSweep(heading + " ( " + language_name + " - Lidil )", title_scale);
        position_ += measures().title + measures().line;
        return job;
    }
    std::string line(std::string_view text) override {
        constexpr int body_scale = 3;
        std::string sweep = imageSweep(text, body_scale);
        position_ += measures().line;
        return sweep;
    }
    std::string skip(int lines) override {
        position_ += lines * measures().line;
        return "";
    }
    std::string nextPage() override {
        position_ = measures().top;
        return std::string(eject_page).append(load_page);
    }
    std::string end() override { return std::string(eject_page).append(end_job); }

private:
    std::string imageSweep(std::string_view text, int scale) {
        text = text.substr(0, text.find_last_not_of(' ') + 1);
        if (text.empty()) return "";
        constexpr int empty_rows = 2; // above each line
        std::vector<Band> bands(bands_in_a_sweep);
        uint16_t code_point;
        for (int column = 0, length; (length = nlsConvertUnicodeUTF8ToUnicodeUCS2(text, &code_point)) > 0;
             text.remove_prefix(size_t(length))) {
            const Glyph& glyph = CROM128[uint8_t(plainLetter(code_point))];
            for (int dot = 0; dot < 8 * scale; ++dot, ++column) {
                if (column >= bands_in_a_sweep * band_columns) break;
                Band& band = bands[size_t(column / band_columns)];
                for (int row = 0; row < glyph_rows * scale; ++row)
                    if (glyph[size_t(row / scale)] & 0x80 >> dot / scale)
                        band[size_t(empty_rows * scale + row)] |= uint16_t(0x8000 >> column % band_columns);
            }
        }
        std::string sweep(print_sweep);
        std::string position;
        append(position, unsigned(position_ * 100 / 3), 4);
        sweep.replace(sweep_position_at, position.size(), position);
        for (const Band& band : bands)
            sweep += sendBuffer(band);
        return sweep;
    }

    std::string sendBuffer(const Band& band) {
        std::string data = Compressor()(band);
        if (data.empty())
            for (const uint16_t word : band)
                append(data, word, 2);
        std::string command("\x24\x00\x10\x00\x00\x04", 6);
        append(command, sequence_, 2);
        append(command, unsigned(data.size()), 2);
        append(command, sizeof(Band), 2);
        sequence_ = (sequence_ + 1) % 0x8000;
        return command.append("\xFF\xFF\xFF\x24").append(data);
    }

    int position_ = 0; // of the next sweep, in 1/72 inch
    unsigned sequence_ = 0;
};

} // namespace

std::unique_ptr<PageRenderer> lidilRenderer() {
    return std::make_unique<LidilCfg>();
}

} // namespace vireo
