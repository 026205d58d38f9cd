#pragma once

// Ends a test program while its tasks are where they are. Destructors of globals would take away what they use, and what
// the leak checker needs to see that nothing is lost.

#include "board/kernel/kernel.h"

#include <cstdio>
#include <cstdlib>

// Only there when the program is built with the leak checker.
extern "C" __attribute__((weak)) void __lsan_do_leak_check();

[[noreturn]] inline void endOfTests(int result) {
    std::fflush(nullptr);
    if (__lsan_do_leak_check) __lsan_do_leak_check(); // ends the program when it finds some
    kernel::halt(result);
}

// For fuzzers, whose main function is another's: at the end of their start, since globals that are made later go earlier.
inline void endAsTestsDo() {
    std::atexit([] { endOfTests(0); });
}
