// A stream from a client on the wire through the card to a program in the printer. The same wire into a printed file is measured
// in printsvc/raw_port_bench.cpp.

#include "printsvc/bench_card.h"
#include "proxy/data_manager.h"
#include "tests/support/network/tcp_peer.h"

#include <benchmark/benchmark.h>

namespace vireo {
namespace {

constexpr uint16_t sink_port = 5000;

// A program that takes everything, and ends when its caller does.
void openSink(printer::CardNetwork& network) {
    static std::vector<printer::ConnectionPtr> callers;
    static const auto port = std::make_shared<printer::CardNetwork::Port>();
    port->number = sink_port;
    port->onCaller = [](printer::ConnectionPtr caller) { callers.push_back(std::move(caller)); };
    network.onChange = [] {
        for (const printer::ConnectionPtr& caller : std::vector(callers)) {
            while (!caller->arrived().empty())
                caller->take(caller->arrived().size());
            if (caller->peerEnded()) caller->end();
        }
        std::erase_if(callers, [](const auto& caller) { return caller->peerEnded(); });
    };
    network.open(port);
}

ethernet::TestWire& startProxy() {
    [[maybe_unused]] static const bool started = [] {
        printer::Printer& printer = benchCard().printer;
        xip2TaskStart();
        while (!printer.network().offers(printer::CardNetwork::tcp))
            taskDelay(1);
        openSink(printer.network());
        printer.command("status"); // wakes it
        taskDelay(10);
        return true;
    }();
    return benchCard().wire;
}

void ProxiedStream(benchmark::State& state) {
    ethernet::TestWire& wire = startProxy();
    for (auto _ : state) {
        TcpPeer client(wire, test_station, test_address, sink_port);
        if (!client.connect()) return state.SkipWithError("nobody answers in the printer");
        client.send(state.range(0));
        if (!client.end()) return state.SkipWithError("the other side did not end");
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ProxiedStream)->Arg(1 << 10)->Arg(256 << 20)->UseRealTime();

} // namespace
} // namespace vireo
