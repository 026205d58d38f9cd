#pragma once

// The card as a program: its command line, the folder in which its state lies, what is plugged into it, and how
// it is switched on and off.

#include "board/kernel/image.h"

#include <string_view>

namespace card {

struct Product {
    const char* name;
    const kernel::EntryPoints& image;
    void (*shut_down)();             // ends the services in order; null when there are none
    std::string_view languages = {}; // what the factory writes into the language partition
};

// What `main` does. Returns only when the card could not be started: the process's exit code, after it was said
// why.
int run(const Product& product, int count, const char* const* arguments);

} // namespace card
