#include "board/kernel/debugger.h"

#include "board/kernel/console.h"
#include "board/kernel/memory.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <string>
#include <vector>

namespace kernel {

namespace {

struct Command {
    char letter;
    const char* description;
    int (*handler)();
};

int callAddress() {
    const auto address = static_cast<uintptr_t>(std::strtoull(restOfDebuggerLine(), nullptr, 16));
    if (!readable(reinterpret_cast<const void*>(address), 1)) {
        printConsole("nothing at 0x%zx\n", address);
        return -1;
    }
    return reinterpret_cast<int (*)()>(address)();
}

std::vector<Command> commands{{'=', "Call the routine at an address", callAddress}};
std::string line;
size_t place = 0; // up to where the line has been used

// False when nothing can come any more.
bool readLine(const char* prompt) {
    printConsole("%s", prompt);
    line.clear();
    place = 0;
    for (int character; (character = readConsole()) != '\n' && character != '\r';) {
        if (character == console_closed) return false;
        const bool rubs_out = character == '\b' || character == 0x7F;
        if (!rubs_out) {
            line += static_cast<char>(character);
            if (!consoleEchoes()) printConsole("%c", character);
        } else if (!line.empty()) {
            line.pop_back();
            printConsole("\b \b");
        }
    }
    if (!consoleEchoes()) printConsole("\n");
    return true;
}

void carryOut() {
    place = std::min(line.find_first_not_of(' '), line.size());
    if (place == line.size()) return;
    const char letter = line[place++];
    for (const Command& command : commands)
        if (command.letter == letter) {
            command.handler();
            return;
        }
    for (const Command& command : commands)
        printConsole("  %c -- %s\n", command.letter, command.description);
}

} // namespace

void installDebuggerCommand(char letter, const char* description, int (*handler)()) {
    std::erase_if(commands, [=](const Command& command) { return command.letter == letter; });
    commands.push_back({letter, description, handler});
}

const char* restOfDebuggerLine() {
    place = std::min(line.find_first_not_of(' ', place), line.size());
    return line.c_str() + place;
}

bool askDebugger(const char* name, long& number) {
    if (!*restOfDebuggerLine() && !readLine((std::string(name) + ": ").c_str())) return false;
    const char* start = restOfDebuggerLine();
    char* after;
    number = std::strtol(start, &after, 0);
    place += static_cast<size_t>(after - start);
    return after != start;
}

void runDebugger(const char* first) {
    if (first) {
        line = first;
        carryOut();
    }
    while (readLine("skdb> "))
        carryOut();
}

} // namespace kernel
