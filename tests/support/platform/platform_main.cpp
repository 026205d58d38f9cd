// The main function of tests that need tasks, descriptors and timers: as that of `test_kernel`, with the platform started on
// top. Every TEST body runs in a task like any other, below all services.

#include "board/kernel/kernel.h"
#include "platform/device.h"
#include "platform/io.h"
#include "platform/task.h"
#include "platform/watchdog.h"
#include "tests/support/end_of_tests.h"

#include <cstdlib>
#include <cstring>
#include <gtest/gtest.h>

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    const char* clock = std::getenv("VIREO_CLOCK");
    kernel::start(
        {.clock = clock && !std::strcmp(clock, "real") ? kernel::Clock::real : kernel::Clock::jumping});
    vireo::vxwIfaceInit();
    vireo::vxwDriverIfaceInit();
    vireo::vxwInit();
    vireo::taskLibInit();
    vireo::wdLibInit();
    vireo::taskPrioritySet(0, 200);
    endOfTests(RUN_ALL_TESTS());
}
