// The main function of tests that need the card's kernel: every TEST body runs as kernel thread 0, under the jumping
// clock, so that waits of hours take no time and a run is the same every time. VIREO_CLOCK=real shows it as it is.

#include "board/kernel/kernel.h"
#include "tests/support/end_of_tests.h"

#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    const char* clock = std::getenv("VIREO_CLOCK");
    kernel::start(
        {.clock = clock && !std::strcmp(clock, "real") ? kernel::Clock::real : kernel::Clock::jumping});
    endOfTests(RUN_ALL_TESTS());
}
