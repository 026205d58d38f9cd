#include "older_api/dispatcher.h"

#include "older_api/fd_devices.h"
#include "older_api/file_descriptor.h"
#include "tests/support/network/wire_port.h"

#include <benchmark/benchmark.h>
#include <memory>
#include <vector>

namespace vireo {
namespace {

// One pass of a service with that many descriptors, of which one is ready.
void BM_DispatcherPass(benchmark::State& state) {
    startPlatform();
    utilInit();
    InitiationDispatcher dispatcher;
    std::vector<std::unique_ptr<FileDescriptor>> descriptors;
    for (int i = 0; i < state.range(0); ++i) {
        descriptors.push_back(std::make_unique<FileDescriptor>(dispatcher));
        descriptors.back()->open("/dev/fdsignal", open_read_only);
    }
    FileDescriptor& last = *descriptors.back();
    for (auto _ : state) {
        sendFdSignal(last.getHandle().descriptor);
        dispatcher.handleEvents();
        last.read(nullptr, 0);
    }
}
BENCHMARK(BM_DispatcherPass)->Arg(1)->Arg(20);

} // namespace
} // namespace vireo
