// build/bench: the benchmarks of all rooms in one program, which runs as the card's boot thread.

#include "board/kernel/kernel.h"

#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstdlib>

int main(int count, char** arguments) {
    benchmark::Initialize(&count, arguments);
    if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 2;
    kernel::start({.clock = kernel::Clock::real});
    benchmark::RunSpecifiedBenchmarks();
    std::fflush(nullptr);
    std::quick_exit(0); // what globals hold is still in use by the card's threads
}
