// What the printer remembers without power: one text file with a line for each thing.

#include "board/printer/printer.h"

#include <cstdio>
#include <fstream>
#include <sstream>

namespace printer {

void Printer::save() {
    if (options_.state_folder.empty()) return;
    std::string text = "pages " + std::to_string(engine_.pages_printed) + "\nnext-job " +
                       std::to_string(folder_.nextNumber()) + "\n";
    for (const auto& [name, value] : engine_.settings)
        text += "setting " + name + " " + value + "\n";
    text += bridge_.save();
    text += objects_.save();
    if (text == saved_) return;
    const std::string path = statePath(), fresh = path + ".new";
    std::ofstream file(fresh, std::ios::binary);
    file << text;
    file.close();
    if (file && std::rename(fresh.c_str(), path.c_str()) == 0) saved_ = text;
}

void Printer::restore() {
    if (options_.state_folder.empty()) return;
    std::ifstream file(statePath());
    for (std::string line; std::getline(file, line);) {
        std::istringstream words(line);
        std::string what, name, value;
        words >> what;
        if (what == "pages")
            words >> engine_.pages_printed;
        else if (what == "next-job") {
            unsigned number = 0;
            words >> number;
            folder_.skipTo(number);
        } else if (what == "setting" && words >> name && std::getline(words >> std::ws, value))
            engine_.settings[name] = value;
        else if (what == "listen")
            bridge_.restoreLine(std::string_view(line).substr(what.size() + 1));
        else if (what == "object")
            objects_.restoreLine(std::string_view(line).substr(what.size() + 1));
    }
    pages_at_start_ = engine_.pages_printed;
}

} // namespace printer
