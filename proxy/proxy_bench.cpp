// A stream from a client on the wire through the card to a program in the printer. The same wire into a printed file is measured
// in printsvc/raw_port_bench.cpp.

#include "board/printer/printer.h"
#include "net/ipconfig/parameters.h"
#include "platform/task.h"
#include "printerlink/hlio.h"
#include "printerlink/start.h"
#include "printsvc/print_settings.h"
#include "proxy/data_manager.h"
#include "security/password_store.h"
#include "settings/addresses.h"
#include "tests/support/network/ethernet_card.h"
#include "tests/support/network/tcp_peer.h"

#include <benchmark/benchmark.h>
#include <filesystem>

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
    static ethernet::TestWire& wire = []() -> ethernet::TestWire& {
        ethernet::TestWire& made = startEthernetCard();
        auto* slot = new backplane::Slot;
        hlioShutdown(); // other benchmarks of this program have a printer, too
        hlioInit();
        backplane::plug(slot);
        auto* printer = new printer::Printer(*slot, {.printed_folder = std::filesystem::temp_directory_path()});
        printer->start();
        BpInit();
        while (!printer->introduced())
            taskDelay(1);
        tcpStat_init();
        createPrintSettings();
        createPassword();
        TcpMgrParamInit();
        loamKeyTcpConfigTCPIPState.set(true);
        xip2TaskStart();
        while (!printer->network().offers(printer::CardNetwork::tcp))
            taskDelay(1);
        openSink(printer->network());
        printer->command("status"); // wakes it
        taskDelay(10);
        return made;
    }();
    return wire;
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
