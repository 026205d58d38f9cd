// The card beside the same servers, which the kit's benchmarks measure: the whole program, asked from outside. Its port must be
// free. And a walk of the Printer MIB, which the printer answers.

#include "kits/snmp/bench_server.h"

using namespace snmp;
using namespace snmp::test;

namespace {

class CardServer : public Server {
public:
    static constexpr const char* community = "kandor";

    CardServer() {
        const auto program = std::filesystem::read_symlink("/proc/self/exe").replace_filename("bin/fwfull");
        std::filesystem::create_directories(folder_);
        start({program, "--state", folder_ / "state", "--printed", folder_ / "printed"}, -1, -1);
        connectTo(8161);
    }
    ~CardServer() override {
        stop();
        std::filesystem::remove_all(folder_);
    }

private:
    std::filesystem::path folder_ =
        std::filesystem::temp_directory_path() / ("card-bench-" + std::to_string(getpid()));
};

BENCHMARK(SnmpUdpGet<CardServer>)->UseRealTime();
BENCHMARK(SnmpUdpWalk700<CardServer>)->UseRealTime()->Unit(benchmark::kMillisecond);

void SnmpWalkOfThePrinterMib(benchmark::State& state) {
    toy::Agent toy;
    CardServer card;
    const Datagram first =
        request(toy, version_2c, pdu_get_bulk, CardServer::community, {{"1.3.6.1.2.1.43"}}, 0, 300);
    if (!ready(card, first)) return state.SkipWithError("does not answer");
    for (auto _ : state)
        if (card.ask(first).size() < 1000) return state.SkipWithError("the printer does not answer");
}
BENCHMARK(SnmpWalkOfThePrinterMib)->UseRealTime()->Unit(benchmark::kMillisecond);

} // namespace
