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
        disk.finish([] { return true; });
        EXPECT_EQ(write->result, false);
        EXPECT_EQ(late_results, write->is_late ? 1 : 0) << "a quick one needs no call";
        return !write->is_late;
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
