// TCP between a program on the host and a task on the card, as people use it: through the user wire. Its forwards need the ports
// 9100 and 9101 of this host.

#include "board/ethernet/rtl8139.h"
#include "board/ethernet/wires.h"
#include "board/kernel/kernel.h"
#include "net/drivers/rtl_driver.h"
#include "net/sockets/socket.h"
#include "platform/task.h"
#include "tests/support/network/real_port.h"

#include <algorithm>
#include <arpa/inet.h>
#include <benchmark/benchmark.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr uint16_t sink = 9100, source = 9101;
constexpr int64_t bytes_a_round = 16 << 20;
char data[65536];

// Calls `transfer` with what is left until a round is complete, or somebody ends. False: he did.
template<class Transfer>
bool moveRound(Transfer transfer) {
    for (int64_t left = bytes_a_round; left > 0;) {
        const auto moved = transfer(std::min<int64_t>(left, sizeof data));
        if (moved <= 0) return false;
        left -= moved;
    }
    return true;
}

// On the card: confirms each round that came in, or sends one for each byte that asks for it.
void serve(uint16_t port) {
    const int listener = vireo::socket(vireo::family_ipv4, vireo::socket_stream, 0);
    const vireo::sockaddr_in here = vireo::ipv4Address(vireo::any_ipv4, port);
    vireo::bind(listener, &here);
    vireo::listen(listener, 1);
    for (int client; (client = vireo::accept(listener, nullptr, nullptr)) >= 0; vireo::close(client)) {
        const auto receive = [=](int64_t most) { return vireo::recv(client, data, static_cast<int>(most), 0); };
        const auto send = [=](int64_t most) { return vireo::send(client, data, static_cast<int>(most), 0); };
        if (port == sink) {
            while (moveRound(receive) && send(1) == 1) {
            }
        } else {
            while (receive(1) == 1 && moveRound(send)) {
            }
        }
    }
}

bool startCard() {
    static const bool is_up = [] {
        static ethernet::Rtl8139 controller(6);
        kernel::plugPciDevice(controller);
        std::string problem;
        std::vector<ethernet::Forward> forwards;
        static const auto wire = openUserWire(controller.jack, {.is_closed = true}, forwards, problem);
        vireo::startNetwork();
        vireo::startPort(0, vireo::sysRtlEndLoad,
                         {vireo::ipv4(10, 0, 2, 15), vireo::ipv4(255, 255, 255, 0), vireo::ipv4(10, 0, 2, 2)});
        for (const uint16_t port : {sink, source})
            vireo::taskSpawn("tServe", 70, 0, 16384, serve, port);
        return std::none_of(forwards.begin(), forwards.end(), [](const ethernet::Forward& forward) {
            return forward.is_taken && (forward.host_port == sink || forward.host_port == source);
        });
    }();
    return is_up;
}

// The program on the host, in a thread beside the card. It makes a round whenever it is told to.
class Client {
public:
    explicit Client(uint16_t port) : port_(port), thread_([this] { run(); }) {}
    ~Client() {
        close(socket_);
        eventfd_write(begin_, stop);
        kernel::outside([this] { thread_.join(); });
        close(begin_);
        close(done_);
    }

    void makeRound() {
        eventfd_write(begin_, 1);
        kernel::waitForHost(done_, POLLIN);
        eventfd_t count;
        eventfd_read(done_, &count);
    }

private:
    static constexpr eventfd_t stop = 1000;

    void run() {
        sockaddr_in there{};
        there.sin_family = AF_INET;
        there.sin_port = htons(port_);
        there.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        connect(socket_, reinterpret_cast<const sockaddr*>(&there), sizeof there);
        static char buffer[sizeof data];
        const auto receive = [this](int64_t most) {
            return recv(socket_, buffer, static_cast<size_t>(most), 0);
        };
        const auto send = [this](int64_t most) {
            return ::send(socket_, buffer, static_cast<size_t>(most), MSG_NOSIGNAL);
        };
        for (eventfd_t order; eventfd_read(begin_, &order) == 0 && order < stop; eventfd_write(done_, 1)) {
            if (port_ == sink)
                moveRound(send) && receive(1);
            else
                send(1), moveRound(receive);
        }
    }

    const uint16_t port_;
    const int socket_ = socket(AF_INET, SOCK_STREAM, 0), begin_ = eventfd(0, 0), done_ = eventfd(0, 0);
    std::thread thread_;
};

void measure(benchmark::State& state, uint16_t port) {
    if (!startCard()) return state.SkipWithError("ports 9100 and 9101 are taken on this host");
    Client client(port);
    for (auto _ : state)
        client.makeRound();
    state.SetBytesProcessed(state.iterations() * bytes_a_round);
}

void BM_TcpIntoTaskThroughUserWire(benchmark::State& state) {
    measure(state, sink);
}
void BM_TcpOutOfTaskThroughUserWire(benchmark::State& state) {
    measure(state, source);
}
BENCHMARK(BM_TcpIntoTaskThroughUserWire)->UseRealTime();
BENCHMARK(BM_TcpOutOfTaskThroughUserWire)->UseRealTime();

} // namespace
