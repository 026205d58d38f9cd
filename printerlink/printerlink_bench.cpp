// How fast a job gets from a task into the printer's memory, next to what copying alone would take.

#include "platform/device.h"
#include "platform/watchdog.h"
#include "printerlink/hlio.h"
#include "printerlink/hlio_control.h"
#include "printerlink/test_link.h"

#include <benchmark/benchmark.h>

namespace vireo {

namespace {

using namespace backplane;

constexpr uint32_t buffer_size = 0xFF00, buffers = 2;

// A printer whose buffers are free again as soon as the card has filled them.
class FastPrinter {
public:
    FastPrinter() {
        link_.introduce();
        link_.transport->setCardStatus(0);
        link_.startTask();
        plug(&link_.slot);
        link_.slot.write(Register::printer_interrupts, 1);
        link_.slot.onPrinterInterrupt([](void* self) { static_cast<FastPrinter*>(self)->lendAgain(); }, this);
        for (uint32_t tag = 1; tag <= buffers; tag++)
            lend(tag);
        job_ = open("/dev/hlio/tcpip.0", open_read_write);
        waitUntilReady();
    }
    void waitUntilReady() {
        fd_set set;
        FD_SET(job_, &set);
        select(job_ + 1, nullptr, &set, nullptr, nullptr);
    }
    int job() { return job_; }
    uint8_t* memory() { return link_.slot.memory(BareLink::data, buffers * 0x10000); }

private:
    void lendAgain() {
        for (const iioPktHdrType& filled : link_.collect())
            lend(filled.tag);
        link_.iio->wake();
    }
    void lend(uint32_t tag) {
        link_.post({.tag = tag,
                    .packet_class = read_request,
                    .address = BareLink::data + (tag - 1) * 0x10000,
                    .buffer_size = buffer_size,
                    .channel = 3});
    }
    BareLink link_;
    int job_ = -1;
};

FastPrinter& printer() {
    static FastPrinter* printer = [] {
        vxwIfaceInit();
        vxwDriverIfaceInit();
        vxwInit();
        taskLibInit();
        wdLibInit();
        return new FastPrinter;
    }();
    return *printer;
}

void writeBytes(benchmark::State& state) {
    const std::string data(size_t(state.range(0)), 'x');
    for (auto _ : state) {
        printer().waitUntilReady();
        if (write(printer().job(), data.data(), int(data.size())) < 0) state.SkipWithError("the write failed");
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * state.range(0));
}
BENCHMARK(writeBytes)->Arg(1460)->Arg(32 * 1024)->UseRealTime();

// As raw-port jobs come: chains of what fits into one segment of the network.
void writeChain(benchmark::State& state) {
    constexpr int segment = 1460;
    const std::string data(segment, 'x');
    const int segments = int(state.range(0));
    for (auto _ : state) {
        state.PauseTiming();
        Packet* chain = nullptr;
        for (int i = 0; i < segments; i++) {
            Packet* packet = packetFrom(data.data(), segment);
            packet->next = chain;
            chain = packet;
        }
        ZbufRequest request{zbufOfPacket(chain), segment * segments};
        state.ResumeTiming();
        printer().waitUntilReady();
        if (ioctl(printer().job(), hlio_write_chain, &request) < 0) state.SkipWithError("the write failed");
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * segment * segments);
}
BENCHMARK(writeChain)->Arg(1)->Arg(44)->UseRealTime();

void copyAlone(benchmark::State& state) {
    const std::string data(32 * 1024, 'x');
    size_t at = 0;
    for (auto _ : state) {
        std::memcpy(printer().memory() + at, data.data(), data.size());
        benchmark::ClobberMemory();
        at = (at + data.size()) % 0x10000;
    }
    state.SetBytesProcessed(int64_t(state.iterations()) * int64_t(data.size()));
}
BENCHMARK(copyAlone);

} // namespace

} // namespace vireo
