#include "page/renderer.h"

#include "texts/language.h"

namespace vireo {

namespace {

constexpr char end_of_transmission[] = "\x04";

// The printer's standard fonts lack accented letters until they are named: these, from the no-break space on.
constexpr int first_accented = 160;
constexpr const char* accented[] = {"space",       "Agrave",         "Acircumflex",  "Egrave",
                                    "Ecircumflex", "Edieresis",      "Icircumflex",  "Idieresis",
                                    "acute",       "grave",          "circumflex",   "dieresis",
                                    "tilde",       "Ugrave",         "Ucircumflex",  "sterling",
                                    nullptr,       "Yacute",         "yacute",       "ring",
                                    "Ccedilla",    "ccedilla",       "Ntilde",       "ntilde",
                                    "exclamdown",  "questiondown",   "currency",     "sterling",
                                    "yen",         "section",        "florin",       "cent",
                                    "acircumflex", "ecircumflex",    "ocircumflex",  "ucircumflex",
                                    "aacute",      "eacute",         "oacute",       "uacute",
                                    "agrave",      "egrave",         "ograve",       "ugrave",
                                    "adieresis",   "edieresis",      "odieresis",    "udieresis",
                                    "Aring",       "icircumflex",    "Oslash",       "AE",
                                    "aring",       "iacute",         "oslash",       "ae",
                                    "Adieresis",   "igrave",         "Odieresis",    "Udieresis",
                                    "Eacute",      "idieresis",      "germandbls",   "Ocircumflex",
                                    "Aacute",      "Atilde",         "atilde",       "Eth",
                                    "eth",         "Iacute",         "Igrave",       "Oacute",
                                    "Ograve",      "Otilde",         "otilde",       "Scaron",
                                    "scaron",      "Uacute",         "Ydieresis",    "ydieresis",
                                    "Thorn",       "thorn",          nullptr,        "mu",
                                    "paragraph",   "threequarters",  nullptr,        "onequarter",
                                    "onehalf",     "ordfeminine",    "ordmasculine", "guillemotleft",
                                    nullptr,       "guillemotright", "plusminus"};

class PsCfg final : public PageRenderer {
public:
    explicit PsCfg(bool with_pjl) : PageRenderer({}, with_pjl) {}

    int encoding(int) const override { return encoding_roman8; }

    std::string start(const std::string& heading, const std::string& language_name) override {
        std::string job = withPjl() ? pjl_job_reset : "";
        job += end_of_transmission;
        job += font("Courier-Bold", measures().title, measures().top);
        job += show(heading + " ( " + language_name + " - Postscript )");
        const int body = measures().top + measures().title;
        job += move(body);
        job += font("Courier", measures().line, body + measures().line);
        return job;
    }
    std::string line(std::string_view text) override { return show(text) + move(position_ + measures().line); }
    std::string skip(int lines) override { return move(position_ + lines * measures().line); }
    std::string nextPage() override {
        return " showpage \n" + font("Courier", measures().line, measures().top);
    }
    std::string end() override {
        return std::string("showpage \n") + end_of_transmission + (withPjl() ? pjl_end_of_job : "");
    }

private:
    static std::string show(std::string_view text) {
        std::string shown = "(";
        for (const char c : text) {
            if (c == '(' || c == ')' || c == '\\') shown += '\\';
            shown += c;
        }
        return shown + ")show\n ";
    }

    std::string move(int position) {
        position_ = position;
        return "60 792 " + std::to_string(position) + " sub moveto ";
    }

    std::string font(const char* name, int size, int position) {
        std::string text = std::string("/B /") + name + " findfont ";
        text += "def /N B length dict def N begin B "
                "{1 index /FID ne{def}{pop pop}ifelse} "
                "bind forall /Encoding 256 array def StandardEncoding "
                "Encoding copy pop ";
        for (size_t i = 0; i < std::size(accented); ++i)
            if (accented[i])
                text += "Encoding " + std::to_string(first_accented + int(i)) + " /" + accented[i] + " put ";
        return text + "end /S N definefont pop /S findfont " + std::to_string(size) + " scalefont setfont \n" +
               move(position);
    }

    int position_ = 0; // of the next line, from the top, in points
};

} // namespace

std::unique_ptr<PageRenderer> postscriptRenderer(bool with_pjl) {
    return std::make_unique<PsCfg>(with_pjl);
}

} // namespace vireo
