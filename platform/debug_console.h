#pragma once

// The shell on the card's console: looks at tasks and memory, and calls routines by name (platform/symbols.h).

namespace vireo {

void dbg_console();     // reads and carries out lines until "quit"
int dbg_console_hook(); // the same, on the line of the kernel's debugger
int ezt_cmd_ksh();      // the debugger's command for it

// What the routine "memory_info" may write, which a product offers that has its text.
inline constexpr int memory_info_size = 2048;

// Carries out one line.
void consoleCommand(char* line);

} // namespace vireo
