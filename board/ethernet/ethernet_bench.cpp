// Whole frames between the card's jack and the host: what the wires can carry before drivers and stack have their say.

#include "board/ethernet/bare_card.h"
#include "board/ethernet/frame_checks.h"
#include "board/ethernet/wires.h"

#include <benchmark/benchmark.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <thread>
#include <unistd.h>

namespace ethernet {
namespace {

constexpr size_t frame_size = 1514;
constexpr int frames_a_round = 1000;

struct Peer {
    int descriptor = socket(AF_UNIX, SOCK_SEQPACKET, 0);

    explicit Peer(const std::string& path) {
        sockaddr_un address{};
        address.sun_family = AF_UNIX;
        path.copy(address.sun_path, sizeof address.sun_path - 1);
        [[maybe_unused]] const int result =
            connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        assert(result == 0);
    }
    ~Peer() { close(descriptor); }
};

std::string wirePath() {
    return "/tmp/vireo-bench-" + std::to_string(getpid());
}

void count(benchmark::State& state) {
    state.SetItemsProcessed(state.iterations() * frames_a_round);
    state.SetBytesProcessed(state.items_processed() * static_cast<int64_t>(frame_size));
}

void BM_UnixWireIntoCard(benchmark::State& state) {
    BareCard card;
    std::string problem;
    const auto wire = openUnixWire(card.jack, wirePath(), problem);
    const Peer peer(wirePath());
    std::thread sender([&] {
        const std::vector<uint8_t> frame(frame_size);
        while (write(peer.descriptor, frame.data(), frame.size()) > 0) {
        }
    });
    for (auto _ : state)
        for (int i = 0; i < frames_a_round; ++i)
            card.receive();
    count(state);
    shutdown(peer.descriptor, SHUT_RDWR);
    kernel::outside([&] { sender.join(); });
}
BENCHMARK(BM_UnixWireIntoCard)->UseRealTime();

void BM_UnixWireOutOfCard(benchmark::State& state) {
    BareCard card;
    std::string problem;
    const auto wire = openUnixWire(card.jack, wirePath(), problem);
    const Peer peer(wirePath());
    std::thread receiver([&] {
        std::vector<uint8_t> frame(frame_size);
        while (read(peer.descriptor, frame.data(), frame.size()) > 0) {
        }
    });
    const std::vector<uint8_t> frame(frame_size);
    for (auto _ : state)
        for (int i = 0; i < frames_a_round; ++i)
            while (!card.send(frame))
                card.awaitCall();
    count(state);
    shutdown(peer.descriptor, SHUT_RDWR);
    kernel::outside([&] { receiver.join(); });
}
BENCHMARK(BM_UnixWireOutOfCard)->UseRealTime();

void BM_SumOfOneFrame(benchmark::State& state) {
    const std::vector<uint8_t> frame(frame_size, 0x5A);
    for (auto _ : state)
        benchmark::DoNotOptimize(onesSum(frame));
    state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(frame_size));
}
BENCHMARK(BM_SumOfOneFrame);

} // namespace
} // namespace ethernet
