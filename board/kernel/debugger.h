#pragma once

// The kernel's own debugger: a prompt on the card's serial line. Its commands are single letters, most of which
// the application image adds; what follows the letter is the command's.

namespace kernel {

// The handler runs in the debugger's thread. A letter that is there already gets the new handler.
void installDebuggerCommand(char letter, const char* description, int (*handler)());

// For handlers: the next number of the line, or what is typed when asked for it by name. False when there is
// none.
bool askDebugger(const char* name, long& number);
const char* restOfDebuggerLine();

// Reads and carries out commands until the line is closed. `first` is one that was typed already, or null.
void runDebugger(const char* first);

} // namespace kernel
