#include "board/printer/disk.h"

#include <gtest/gtest.h>
#include <semaphore>

namespace printer {

TEST(Disk, ThatStandsStillKeepsNobodyWaiting) {
    kernel::setClock(kernel::Clock::real); // the other one stands while something is written
    std::binary_semaphore moves(0);
    int late_results = 0;
    Disk disk([&] { ++late_results; });
    const auto isQuick = [&] { // though not always, on a busy host
        late_results = 0;
        const Disk::WritePtr write = disk.begin([] { return false; });
        const bool is_quick = write->result.has_value();
        disk.finish([] { return true; });
        EXPECT_EQ(write->result, false);
        EXPECT_EQ(late_results, is_quick ? 0 : 1) << "a quick one needs no call";
        return is_quick;
    };
    while (!isQuick())
        ;

    const Disk::WritePtr write = disk.begin([&] { return moves.acquire(), true; });
    EXPECT_FALSE(write->result) << "and we go on";
    moves.release();
    EXPECT_TRUE(disk.finish([&] { return write->result == true; })) << "one after the other";
    EXPECT_EQ(late_results, 1);
    kernel::setClock(kernel::Clock::jumping);
}

} // namespace printer
