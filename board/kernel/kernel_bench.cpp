#include "board/kernel/kernel.h"

#include <atomic>
#include <benchmark/benchmark.h>
#include <linux/futex.h>
#include <sched.h>
#include <sys/syscall.h>
#include <thread>
#include <unistd.h>

namespace {

// Two threads that wake each other through semaphores; one round is two hand-overs.
void BM_HandOver(benchmark::State& state) {
    static kernel::Semaphore ping, pong;
    const int id = kernel::createThread({.name = "pong", .level = 10, .entry = [](void*) {
                                             while (true) {
                                                 ping.wait();
                                                 pong.signal();
                                             }
                                         }});
    kernel::releaseThread(id);
    for (auto _ : state) {
        ping.signal();
        pong.wait();
    }
    kernel::removeThread(id);
    state.SetItemsProcessed(2 * state.iterations());
}
BENCHMARK(BM_HandOver);

// What the host can do at best: the same with two bare futexes on one processor.
void BM_HandOverOfBareFutexes(benchmark::State& state) {
    static std::atomic<uint32_t> turn;
    turn = 0;
    const auto pass = [](uint32_t to) {
        turn = to;
        syscall(SYS_futex, &turn, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
    };
    const auto await = [](uint32_t mine) {
        uint32_t now;
        while ((now = turn) != mine && now != 2)
            syscall(SYS_futex, &turn, FUTEX_WAIT_PRIVATE, now, nullptr, nullptr, 0);
        return now == mine;
    };
    std::thread other([&] {
        while (await(1))
            pass(0);
    });
    for (auto _ : state) {
        pass(1);
        await(0);
    }
    pass(2);
    other.join();
    state.SetItemsProcessed(2 * state.iterations());
}
BENCHMARK(BM_HandOverOfBareFutexes);

} // namespace
