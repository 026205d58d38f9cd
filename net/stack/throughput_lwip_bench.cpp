// TCP into and out of a task, through driver, stack and sockets, beside a bare sink and source on the same
// stack.

#include "buffers/zbuf.h"
#include "net/sockets/socket.h"
#include "net/stack/network_lock.h"
#include "platform/task.h"
#include "tests/support/network/ethernet_card.h"
#include "tests/support/network/tcp_peer.h"
#include "tests/support/network/wire_port.h"

#include <benchmark/benchmark.h>

#include "lwip/tcp.h"

namespace vireo {
namespace {

enum Service : uint16_t { bare_sink = 1, task_sink, task_zero_copy_sink, bare_source, task_source };
char data[65536];

err_t swallow(void*, tcp_pcb* pcb, pbuf* received, err_t) {
    if (!received) return tcp_close(pcb);
    tcp_recved(pcb, received->tot_len);
    pbuf_free(received);
    return ERR_OK;
}

err_t pour(void*, tcp_pcb* pcb, uint16_t) {
    while (tcp_sndbuf(pcb) >= 16384 && tcp_write(pcb, data, 16384, TCP_WRITE_FLAG_COPY) == ERR_OK) {
    }
    return tcp_output(pcb);
}

void serveBare(uint16_t port, tcp_accept_fn accept) {
    NetworkLock lock;
    tcp_pcb* pcb = tcp_new();
    tcp_bind(pcb, IP4_ADDR_ANY, port);
    tcp_accept(tcp_listen(pcb), accept);
}

void serveFromTask(uint16_t port, void (*serve)(int)) {
    const int listener = socket(family_ipv4, socket_stream, 0);
    const sockaddr_in here = ipv4Address(any_ipv4, port);
    bind(listener, &here);
    listen(listener, 5);
    for (int connection; (connection = accept(listener, nullptr, nullptr)) >= 0;) {
        serve(connection);
        close(connection);
    }
}

void readAll(int connection) {
    while (recv(connection, data, sizeof data, 0) > 0) {
    }
}
void takeChains(int connection) {
    for (int length = sizeof data; const ZbufId chain = zbufSockRecv(connection, 0, &length);
         length = sizeof data) {
        zbufDelete(chain);
    }
}
void writeOn(int connection) {
    while (send(connection, data, sizeof data, 0) > 0) {
    }
}

ethernet::TestWire& startCard() {
    static ethernet::TestWire* wire = [] {
        ethernet::TestWire& made = startEthernetCard();
        serveBare(bare_sink,
                  [](void*, tcp_pcb* pcb, err_t) -> err_t { return tcp_recv(pcb, swallow), ERR_OK; });
        serveBare(bare_source, [](void*, tcp_pcb* pcb, err_t) -> err_t {
            tcp_sent(pcb, pour);
            return pour(nullptr, pcb, 0);
        });
        taskSpawn("sink", 70, 0, 0, serveFromTask, task_sink, readAll);
        taskSpawn("zsink", 70, 0, 0, serveFromTask, task_zero_copy_sink, takeChains);
        taskSpawn("source", 70, 0, 0, serveFromTask, task_source, writeOn);
        taskDelay(1);
        return &made;
    }();
    return *wire;
}

void measure(benchmark::State& state, Service service, void (TcpPeer::*transfer)(int64_t)) {
    constexpr int64_t bytes = 16 << 20;
    TcpPeer peer(startCard(), test_station, test_address, service);
    if (!peer.connect()) return state.SkipWithError("the card does not answer");
    for (auto _ : state)
        (peer.*transfer)(bytes);
    state.SetBytesProcessed(state.iterations() * bytes);
    peer.close();
}

void BM_TcpIntoBareSink(benchmark::State& state) {
    measure(state, bare_sink, &TcpPeer::send);
}
void BM_TcpIntoTask(benchmark::State& state) {
    measure(state, task_sink, &TcpPeer::send);
}
void BM_TcpIntoZeroCopyChains(benchmark::State& state) {
    measure(state, task_zero_copy_sink, &TcpPeer::send);
}
void BM_TcpOutOfBareSource(benchmark::State& state) {
    measure(state, bare_source, &TcpPeer::receive);
}
void BM_TcpOutOfTask(benchmark::State& state) {
    measure(state, task_source, &TcpPeer::receive);
}
BENCHMARK(BM_TcpIntoBareSink)->UseRealTime();
BENCHMARK(BM_TcpIntoTask)->UseRealTime();
BENCHMARK(BM_TcpIntoZeroCopyChains)->UseRealTime();
BENCHMARK(BM_TcpOutOfBareSource)->UseRealTime();
BENCHMARK(BM_TcpOutOfTask)->UseRealTime();

} // namespace
} // namespace vireo
