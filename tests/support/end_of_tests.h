#pragma once

// Ends a test program while its tasks are where they are. Destructors of globals would take away what they use, and what
// the leak checker needs to see that nothing is lost.

#include "board/kernel/kernel.h"

#include <cstdio>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

[[noreturn]] inline void endOfTests(int result) {
    std::fflush(nullptr);
#ifdef __SANITIZE_ADDRESS__
    __lsan_do_leak_check(); // ends the program when it finds some
#endif
    kernel::halt(result);
}
