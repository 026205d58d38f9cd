#include "board/card/options.h"

#include <cstdlib>

namespace card {

const char* const help_text = R"(Options:
  --state DIR        where the card keeps its settings and identity (state)
  --printed DIR      where the printed jobs go, one file each (printed)
  --wire user        the card's ports appear on 127.0.0.1; needs no rights (this is the default)
  --wire tap:NAME    a network interface of this host
  --wire unix:PATH   a socket that passes Ethernet frames
  --card umac|rtl    the network controller: gigabit, or 10/100 Mbit/s (umac)
  --clock real|xN    N times as fast as the real time (real)
  --console          the card's console in this terminal; else it goes to DIR/console.log
  --help
)";

namespace {

bool parseClock(const std::string& text, double& speed) {
    if (text == "real") return speed = 1, true;
    if (text.size() < 2 || text[0] != 'x') return false;
    char* end;
    speed = std::strtod(text.c_str() + 1, &end);
    return !*end && speed >= 0.01 && speed <= 1000;
}

bool parseController(const std::string& text, Options::Controller& controller) {
    controller = text == "umac" ? Options::Controller::umac : Options::Controller::rtl;
    return text == "umac" || text == "rtl";
}

bool parseWire(const std::string& text, std::string& wire) {
    wire = text;
    return text == "user" || (text.starts_with("tap:") && text.size() > 4) ||
           (text.starts_with("unix:") && text.size() > 5);
}

bool parseFolder(const std::string& text, std::string& folder) {
    folder = text;
    return !text.empty();
}

const struct {
    const char* name;
    bool (*parse)(const std::string& text, Options& options);
} options_with_value[] = {
    {"--state", [](const std::string& text, Options& options) { return parseFolder(text, options.state); }},
    {"--printed", [](const std::string& text, Options& options) { return parseFolder(text, options.printed); }},
    {"--wire", [](const std::string& text, Options& options) { return parseWire(text, options.wire); }},
    {"--card",
     [](const std::string& text, Options& options) { return parseController(text, options.controller); }},
    {"--clock", [](const std::string& text, Options& options) { return parseClock(text, options.speed); }},
};

} // namespace

std::string parseOptions(int count, const char* const* arguments, Options& options) {
    for (int i = 1; i < count; ++i) {
        const std::string word = arguments[i];
        if (word == "--console") {
            options.console = true;
            continue;
        }
        if (word == "--help" || word == "-h") {
            options.help = true;
            continue;
        }
        const size_t equals = word.find('=');
        const std::string name = word.substr(0, equals);
        const auto* option = std::begin(options_with_value);
        while (option != std::end(options_with_value) && name != option->name)
            ++option;
        if (option == std::end(options_with_value)) return word + ": no such option; --help lists them";
        if (equals == std::string::npos && i + 1 == count) return name + " needs a value";
        const std::string value = equals == std::string::npos ? arguments[++i] : word.substr(equals + 1);
        if (!option->parse(value, options))
            return name + " cannot be \"" + value + "\"; --help lists what it can be";
    }
    return "";
}

} // namespace card
