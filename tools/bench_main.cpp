// build/bench: the benchmarks of all rooms in one program, which runs as the card's boot thread.

#include "board/kernel/kernel.h"

#include <benchmark/benchmark.h>

int main(int count, char** arguments) {
    benchmark::Initialize(&count, arguments);
    if (benchmark::ReportUnrecognizedArguments(count, arguments)) return 2;
    kernel::start({.clock = kernel::Clock::real});
    benchmark::RunSpecifiedBenchmarks();
    return 0;
}
