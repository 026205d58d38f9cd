// What the printer remembers without power: one text file with a line for each thing.

#include "board/printer/printer.h"

#include <algorithm>
#include <fcntl.h>
#include <fstream>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace printer {

std::string Printer::memory() {
    std::string text = "pages " + std::to_string(engine_.pages_printed) + "\nnext-job " +
                       std::to_string(folder_.nextNumber()) + "\n";
    for (const auto& [name, value] : engine_.settings)
        text += "setting " + name + " " + value + "\n";
    return text + bridge_.save() + objects_.save();
}

void Printer::save() {
    if (options_.state_folder.empty() || (saving_ && !saving_->result)) return; // it calls when it is done
    if (saving_ && !*std::exchange(saving_, nullptr)->result)
        return saved_.clear(); // the next round tries again
    const std::string text = memory();
    if (text == saved_) return;
    saved_ = text;
    link_.postWaiting();
    saving_ = memory_disk_.begin([this, text] { return write(text); });
}

void Printer::saveNow() {
    if (!options_.state_folder.empty()) memory_disk_.finish([this, text = memory()] { return write(text); });
}

// Every job comes by here, and a file that takes the old one's place costs more than the job. So it is one write over the old text,
// which nothing can interrupt; empty lines stand where that was longer.
bool Printer::write(const std::string& text) const {
    constexpr mode_t only_mine = 0600; // the administrator's password lies in it
    const int file = ::open(statePath().c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, only_mine);
    if (file < 0) return false;
    ::fchmod(file, only_mine); // older versions let everybody read it
    struct stat before = {};
    ::fstat(file, &before);
    std::string lines = text;
    lines.resize(std::max(text.size(), static_cast<size_t>(before.st_size)), '\n');
    const bool is_written = ::write(file, lines.data(), lines.size()) == static_cast<ssize_t>(lines.size());
    return ::close(file) == 0 && is_written;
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
