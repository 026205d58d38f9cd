// Whole jobs, from a client on the wire through the raw port into the printed file. The same wire with a bare sink at its end is
// measured in net/stack/throughput_lwip_bench.cpp.

#include "datastore/dm.h"
#include "printsvc/bench_card.h"
#include "tests/support/network/tcp_peer.h"

#include <benchmark/benchmark.h>
#include <fstream>

namespace vireo {
namespace {

double residentBytes() {
    long pages = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> pages >> resident;
    return static_cast<double>(resident) * 4096;
}

// Each ends when the printer has reported the end of the job.
void RawPortJobs(benchmark::State& state) {
    const BenchCard& card = benchCard();
    for (auto _ : state) {
        TcpPeer client(card.wire, test_station, test_address, 9100);
        if (!client.connect()) return state.SkipWithError("the print server does not answer");
        client.send(state.range(0));
        if (!client.end()) return state.SkipWithError("the job was not printed");
    }
    card.throwPagesAway();
    state.SetBytesProcessed(state.iterations() * state.range(0));
    state.SetItemsProcessed(state.iterations());
    state.counters["resident"] =
        benchmark::Counter(residentBytes(), benchmark::Counter::kDefaults, benchmark::Counter::kIs1024);
}
BENCHMARK(RawPortJobs)->Arg(1 << 10)->Arg(256 << 20)->UseRealTime();

} // namespace
} // namespace vireo
