// Pages for clients that look at the device, each on a connection of its own, and a print job beside them.

#include "datastore/dm.h"
#include "printsvc/bench_card.h"
#include "settings/names.h"
#include "settings/web.h"
#include "tests/support/network/tcp_peer.h"
#include "tests/support/network/test_client.h"
#include "web/printer_facts.h"
#include "web/server.h"

#include <benchmark/benchmark.h>

namespace vireo {
namespace {

BenchCard& startWebServer() {
    [[maybe_unused]] static const bool started = [] {
        benchCard();
        dmKeepString(key_host_name, "bench", 33);
        createWebSettings();
        startPrinterFacts();
        ewaTaskStart();
        while (!key_web_started.get())
            taskDelay(1);
        return true;
    }();
    return benchCard();
}

bool load(const char* path) {
    TestClient client(80);
    client.send(std::string("GET ") + path + " HTTP/1.0\r\n\r\n");
    return client.answer().starts_with("HTTP/1.1 200");
}

struct Visitors {
    const char* path;
    int pages, pause; // of each; ticks
    int present = 0, refused = 0;

    void come(int count) {
        present = count;
        for (int i = 0; i < count; ++i)
            taskSpawn("visitor", 150, 0, 0x8000, [this] {
                for (int page = 0; page < pages; ++page) {
                    refused += !load(path);
                    if (pause) taskDelay(pause);
                }
                --present;
            });
    }
    void wait() const {
        while (present)
            taskDelay(1);
    }
};

void Pages(benchmark::State& state, const char* path) {
    startWebServer();
    constexpr int pages = 250;
    for (auto _ : state) {
        Visitors visitors{path, pages, 0};
        visitors.come(static_cast<int>(state.range(0)));
        visitors.wait();
        if (visitors.refused) return state.SkipWithError("pages did not come");
    }
    state.SetItemsProcessed(state.iterations() * state.range(0) * pages);
}
BENCHMARK_CAPTURE(Pages, home, "/")->Arg(1)->Arg(8)->UseRealTime();
BENCHMARK_CAPTURE(Pages, static_file, "/style.css")->Arg(1)->Arg(8)->UseRealTime();

// Visitors load a page four times a second each.
void PrintJobBesideVisitors(benchmark::State& state) {
    const BenchCard& card = startWebServer();
    constexpr int64_t size = 256 << 20;
    Visitors visitors{"/", 1 << 30, 25};
    visitors.come(static_cast<int>(state.range(0)));
    for (auto _ : state) {
        TcpPeer client(card.wire, test_station, test_address, 9100);
        if (!client.connect()) return state.SkipWithError("the print server does not answer");
        client.send(size);
        if (!client.end()) return state.SkipWithError("the job was not printed");
    }
    visitors.pages = 0;
    visitors.wait();
    state.SetBytesProcessed(state.iterations() * size);
    card.throwPagesAway();
}
BENCHMARK(PrintJobBesideVisitors)->Arg(0)->Arg(8)->UseRealTime();

} // namespace
} // namespace vireo
