#pragma once

// What the program is told on its command line.

#include <string>

namespace card {

struct Options {
    std::string state = "state";     // flash, NVRAM and record
    std::string printed = "printed"; // one file for each job
    std::string wire = "user";       // user, tap:NAME or unix:PATH
    enum class Controller { rtl, umac } controller = Controller::umac;
    double speed = 1; // of the clock
    bool console = false;
    bool help = false;
};

// Returns what is wrong, in a line for the user; empty when all is well.
std::string parseOptions(int count, const char* const* arguments, Options& options);

extern const char* const help_text;

} // namespace card
