#include "net/ipconfig/method_task.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

MethodTask method("method");

// Whoever commits the address that the device has already ends the search, also from within.
TEST(MethodTask, AMethodThatEndsTheSearchDoesNotWaitForItself) {
    const uint64_t start = tick64Get();
    ASSERT_EQ(method.start([] { method.stop(); }), 0);
    while (method.running())
        taskDelay(1);
    EXPECT_LT(tick64Get() - start, uint64_t(sysClkRateGet()));
}

} // namespace
} // namespace vireo
