#pragma once

// The card's console: a line out of the device for the people who build it. Standard input and output of tasks
// end here unless they are redirected.

namespace vireo {

int eztConsoleOut(const void* buffer, int count); // returns count; no other task prints in between
int eztConsoleIn(void* buffer, int count);        // waits for at least one byte; returns how many it took

// What was typed, from the kernel's side. Bytes that find no room are lost; returns how many were taken.
int consoleAddToConsoleBuffer(const char* text, int length);

// While this is set, `eztConsoleIn` reads the kernel's line itself: exactly `count` bytes, fewer only when the
// line is closed.
extern bool inputFromSkdb;

} // namespace vireo
