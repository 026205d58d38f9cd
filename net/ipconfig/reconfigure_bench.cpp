// How long services are without IPv4 when somebody changes the address: from the moment in which they are told
// to stop until they are told to start again. The second that the device waits before, so that a page can still
// answer, is not in it.

#include "datastore/nm.h"
#include "platform/alarm.h"
#include "platform/semaphore.h"
#include "tests/support/network/ip_manager.h"
#include "tests/support/network/real_port.h"

#include <benchmark/benchmark.h>
#include <chrono>

namespace vireo {
namespace {

constexpr int services = 8;

// Somebody who hears of each change before the services do.
struct Observer {
    std::chrono::steady_clock::time_point stopped;
    std::chrono::duration<double> down{};
    Semaphore* started = nullptr;
    void onChange(bool running) {
        const auto now = std::chrono::steady_clock::now();
        if (!running) {
            stopped = now;
        } else {
            down = now - stopped;
            semGive(started);
        }
    }
} observer;

template<class Function>
void follow(Function onChange) {
    const int heard = open(nm_device, open_read_only);
    nmAddFilter(heard, loamKeyTcpConfigTCPIPState);
    while (true) {
        fd_set ready;
        FD_SET(heard, &ready);
        select(heard + 1, &ready, nullptr, nullptr, nullptr);
        for (Notification change; nmRead(heard, &change);)
            onChange(change.value);
    }
}

void serve(uint32_t id) {
    dmSetUint32(key_app_registration, id | app_register);
    follow([id](uint32_t state) { dmSetUint32(key_app_acknowledgement, id | state); });
}

void startDevice() {
    static AnyAddress stack;
    startNetwork();
    bindIpStack(&stack);
    tmInit();
    TransactionManagerInit();
    prepareIpManager("test");
    startIpManager();
    for (int i = 1; i <= services; ++i)
        taskSpawn("service", 70, 0, 0, serve, uint32_t(i) * 0x100);
    observer.started = semBCreate(0, 0);
    taskSpawn("observer", 50, 0, 0, [] { follow([](uint32_t state) { observer.onChange(state); }); });
}

bool changeAddress(uint8_t host) {
    ConfigSession session(source_web | session_read_write);
    return session && session.set(key_ip_address, ipv4(10, 1, 0, host)) == 0 && session.commit() == 0;
}

void BM_ServicesStoppedByAChangeOfAddress(benchmark::State& state) {
    static const bool started = [] {
        startDevice();
        taskDelay(sysClkRateGet());
        changeAddress(1);
        semTake(observer.started, wait_forever);
        return true;
    }();
    (void)started;
    static uint8_t host = 1;
    for (auto _ : state) {
        while (dmGetUint32D(loamKeyTMSessionStatus, 0) != 0)
            taskDelay(1);
        host = uint8_t(host % 200 + 1);
        if (!changeAddress(host == 1 ? 201 : host)) return state.SkipWithError("the address was refused");
        semTake(observer.started, wait_forever);
        state.SetIterationTime(observer.down.count());
    }
}
BENCHMARK(BM_ServicesStoppedByAChangeOfAddress)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace vireo
