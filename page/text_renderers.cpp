// PCL, plain text and QV-GL/2.

#include "page/renderer.h"

#include <array>

namespace vireo {

namespace {

constexpr char escape[] = "\x1B";

// ------------------------------------------------------------------------------------------------------------------ PCL

constexpr char pjl_set_pcl[] =
    "\x1B%-12345X@PJL JOB\n@PJL RESET\n@PJL SET IPCHIJAPKOR=TRUE\n@PJL ENTER LANGUAGE=PCL\n";
constexpr char end_raster[] = "\x1B*rB", portrait[] = "\x1B&l0O", bold[] = "\x1B(s3B", not_bold[] = "\x1B(s0B";

// Printers for Chinese and Korean have a font of their own for UTF-8.
struct PclFont {
    int printer_language;
    const char *length, *name;
};
constexpr PclFont pcl_fonts[] = {{0x94, "20", "sans_qv0_kor.entity"},
                                 {0x8F, "19", "sans_qv0_tc.entity"},
                                 {0x90, "19", "sans_qv0_sc.entity"}};

class PclCfg final : public PageRenderer {
public:
    PclCfg(bool with_pjl, int printer_language)
        : PageRenderer({}, with_pjl), printer_language_(printer_language) {}

    std::string start(const std::string& heading, const std::string& language_name) override {
        constexpr int column = 6, title_pitch = 10, body_pitch = 14;
        std::string job = withPjl() ? pjl_set_pcl : printer_reset;
        job.append(end_raster).append(printer_reset).append(portrait);
        const std::string margin = std::string(escape) + "&a" + std::to_string(column) + "L";
        if (const PclFont* font = ownFont())
            job += std::string(escape) + "*c1D" + escape + "&n" + font->length + "W\x01" + font->name + escape +
                   "(1X" + escape + "(18N" + escape + "(s0p6.0h0s0b4096T" + escape + "&t83P" + escape + "(1X" +
                   margin + heading + "(" + language_name + "-PCL) \r\n\n";
        else
            job += symbolSet() + margin + pitch(title_pitch, measures().title) + bold + heading +
                   (language_name.empty() ? "" : " ( " + language_name + " - PCL ) ") + "\r\n\n";
        return job + pitch(body_pitch, measures().line) + not_bold;
    }
    std::string line(std::string_view text) override { return std::string(text) + " \r\n"; }
    std::string title(std::string_view text) override { return bold + line(text) + not_bold; }
    std::string nextPage() override { return "\f"; }
    std::string end() override { return withPjl() ? pjl_end_of_job : printer_reset; }

private:
    const PclFont* ownFont() const {
        for (const PclFont& font : pcl_fonts)
            if (font.printer_language == printer_language_) return &font;
        return nullptr;
    }
    std::string symbolSet() const {
        switch (printer_language_) {
        case 12:
            return "\x1B(5N";
        case 13:
        case 18:
        case 19:
            return "\x1B(2N";
        case 17:
            return "\x1B(10N";
        default:
            return "\x1B(8U";
        }
    }
    static std::string pitch(int characters_an_inch, int line_height) {
        return "\x1B(s" + std::to_string(characters_an_inch) + "H\x1B&l" + std::to_string(72 / line_height) +
               "D";
    }

    const int printer_language_;
};

// ----------------------------------------------------------------------------------------------------------- plain text

class AsciiCfg final : public PageRenderer {
public:
    explicit AsciiCfg(bool with_pjl) : PageRenderer({.top = 36, .line = 12}, with_pjl) {}

    std::string start(const std::string& heading, const std::string& language_name) override {
        return (withPjl() ? pjl_job_reset : "") + (margin + heading) + " ( " + language_name +
               " - ASCII ) \r\n\n";
    }
    std::string line(std::string_view text) override { return margin + std::string(text) + "\r\n"; }
    std::string nextPage() override { return "\f"; }
    std::string end() override { return std::string("\f") + (withPjl() ? pjl_end_of_job : ""); }

private:
    static constexpr char margin[] = "      ";
};

// -------------------------------------------------------------------------------------------------------------- QV-GL/2

class Qvgl2Cfg final : public PageRenderer {
public:
    explicit Qvgl2Cfg(bool with_pjl) : PageRenderer({}, with_pjl) {}

    std::string start(const std::string& heading, const std::string& language_name) override {
        return (withPjl() ? pjl_job_reset : "") + pageSetUp(measures().title, 3) + "LB" + heading + " ( " +
               language_name + " - QVGL2 ) \r\n\n" + label_end + size(measures().line, 0);
    }
    std::string line(std::string_view text) override { return "LB" + std::string(text) + " \r\n" + label_end; }
    std::string nextPage() override { return end() + pageSetUp(measures().line, 0); }
    std::string end() override {
        return std::string("PG;\x1B%0A\x1B"
                           "E") +
               (withPjl() ? "\x1B%-12345X@PJL EOJ\n" : "") + universal_exit;
    }

private:
    static constexpr char label_end = 3; // no text has it

    static std::string size(int height, int weight) {
        constexpr int units_a_point = 1'000'000;
        return "SI.14 ." + std::to_string(height * units_a_point / 5669) + ";SD6," + std::to_string(weight) +
               ";SS;";
    }
    static std::string pageSetUp(int height, int weight) {
        constexpr int page_height = 792, left = 25;
        return std::string(printer_reset) + "\x1B%-1BINBP;SP1;SC0,612,0," + std::to_string(page_height) +
               ";PA" + std::to_string(left) + "," + std::to_string(page_height - height) + ";DT" + label_end +
               ",1;" + size(height, weight);
    }
};

} // namespace

std::unique_ptr<PageRenderer> pclRenderer(bool with_pjl, int printer_language) {
    return std::make_unique<PclCfg>(with_pjl, printer_language);
}
std::unique_ptr<PageRenderer> textRenderer(bool with_pjl) {
    return std::make_unique<AsciiCfg>(with_pjl);
}
std::unique_ptr<PageRenderer> plotterRenderer(bool with_pjl) {
    return std::make_unique<Qvgl2Cfg>(with_pjl);
}

} // namespace vireo
