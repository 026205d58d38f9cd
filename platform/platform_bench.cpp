#include "board/kernel/kernel.h"
#include "platform/device.h"
#include "platform/pipe.h"
#include "platform/semaphore.h"
#include "platform/watchdog.h"

#include <benchmark/benchmark.h>
#include <vector>

namespace vireo {
namespace {

constexpr int higher = 70; // than the benchmark's own priority

void startPlatform() {
    vxwIfaceInit();
    vxwDriverIfaceInit();
    vxwInit();
    taskLibInit();
    wdLibInit();
}

// One round is two hand-overs, as in BM_HandOverOfBareFutexes.
void BM_SemaphoreHandOver(benchmark::State& state) {
    startPlatform();
    static Semaphore *ping = semBCreate(0, 0), *pong = semBCreate(0, 0);
    const TaskId other = taskSpawn(
        "pong", higher, 0, 0, +[] {
            while (semTake(ping, wait_forever) == 0)
                semGive(pong);
        });
    for (auto _ : state) {
        semGive(ping);
        semTake(pong, wait_forever);
    }
    taskDelete(other);
    state.SetItemsProcessed(2 * state.iterations());
}
BENCHMARK(BM_SemaphoreHandOver);

void BM_SemaphoreNobodyWaitsFor(benchmark::State& state) {
    startPlatform();
    Semaphore* mutex = semMCreate(0);
    for (auto _ : state)
        SemaphoreLock lock(mutex);
    semDelete(mutex);
}
BENCHMARK(BM_SemaphoreNobodyWaitsFor);

// One round: a write, after which the other task wakes in `select`, reads the message and selects again.
void BM_PipeWithSelect(benchmark::State& state) {
    startPlatform();
    pipeDevCreate("/pipe/bench", 10, 64);
    const int descriptor = open("/pipe/bench", open_read_write);
    const TaskId reader = taskSpawn(
        "reader", higher, 0, 0,
        +[](int descriptor) {
            char message[64];
            while (true) {
                fd_set set;
                FD_SET(descriptor, &set);
                if (select(descriptor + 1, &set, nullptr, nullptr, nullptr) == 1)
                    read(descriptor, message, sizeof message);
            }
        },
        descriptor);
    const char message[64] = {};
    for (auto _ : state)
        write(descriptor, message, sizeof message);
    taskDelete(reader);
    close(descriptor);
    pipeDevDelete("/pipe/bench", true);
}
BENCHMARK(BM_PipeWithSelect);

struct Timers {
    static constexpr int count = 10'000;
    std::vector<Watchdog*> all;
    Timers() {
        startPlatform();
        for (int i = 0; i < count; ++i)
            all.push_back(wdCreate());
    }
    ~Timers() {
        for (Watchdog* timer : all)
            wdDelete(timer);
    }
};

void BM_RestartOneOfTenThousandWatchdogs(benchmark::State& state) {
    Timers timers;
    int next = 0;
    for (auto _ : state) {
        wdStart(
            timers.all[static_cast<size_t>(next)], 1'000'000 + next * 7919 % Timers::count, [](intptr_t) {}, 0);
        next = (next + 1) % Timers::count;
    }
}
BENCHMARK(BM_RestartOneOfTenThousandWatchdogs);

// A day of 10,000 running timers, each of which starts itself again and fires thirty times: 300,000 wake-ups.
void BM_DayOfTenThousandWatchdogs(benchmark::State& state) {
    constexpr int day = 24 * 3600 * kernel::ticks_per_second, period = day / 30;
    static std::vector<Watchdog*>* running;
    static int64_t fired;
    Timers timers;
    running = &timers.all;
    fired = 0;
    static constexpr WatchdogRoutine again = [](intptr_t index) {
        ++fired;
        wdStart((*running)[static_cast<size_t>(index)], period, again, index);
    };
    kernel::setClock(kernel::Clock::jumping);
    for (int i = 0; i < Timers::count; ++i)
        wdStart(timers.all[static_cast<size_t>(i)], 1 + i * (period / Timers::count), again, i);
    for (auto _ : state)
        taskDelay(day);
    kernel::setClock(kernel::Clock::real);
    state.SetItemsProcessed(fired);
}
BENCHMARK(BM_DayOfTenThousandWatchdogs)->Unit(benchmark::kMillisecond)->UseRealTime();

} // namespace
} // namespace vireo
