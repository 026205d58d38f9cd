#include "board/kernel/memory.h"

#include <cassert>
#include <cerrno>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

// Only there when the program is built with the leak checker.
extern "C" __attribute__((weak)) void __lsan_register_root_region(const void*, size_t);

namespace kernel {

namespace {

char* region = nullptr; // mapped at the first request
bool given = false;

char* mapRegion() {
    constexpr uintptr_t boundary = 256 * 1024 * 1024, end = uintptr_t{1} << 32;
    const auto mapAt = [](uintptr_t place) {
        void* wanted = reinterpret_cast<void*>(place);
        void* got = mmap(wanted, card_memory_size, PROT_READ | PROT_WRITE,
                         MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE | MAP_FIXED_NOREPLACE, -1, 0);
        if (got != MAP_FAILED && got != wanted) munmap(got, card_memory_size); // a host that only takes hints
        return got == wanted;
    };
    constexpr uintptr_t preferred = 2 * boundary;
    if (mapAt(preferred)) return reinterpret_cast<char*>(preferred);
    for (uintptr_t place = boundary; place < end; place += boundary)
        if (mapAt(place)) return reinterpret_cast<char*>(place);
    return nullptr;
}

} // namespace

void* allocateContiguous(size_t size) {
    if (given || size > card_memory_size) return nullptr;
    const int error = errno;
    region = mapRegion();
    errno = error;
    if (!region) return nullptr;
    // What lies on the card's memory may be all that still points to something made with `new`.
    if (__lsan_register_root_region) __lsan_register_root_region(region, card_memory_size);
    given = true;
    return region;
}

uint32_t physical(const void* address) {
    if (!address) return 0;
    const auto place = reinterpret_cast<uintptr_t>(address), start = reinterpret_cast<uintptr_t>(region);
    assert(region && place >= start && place < start + card_memory_size &&
           "devices reach only the card's memory");
    return static_cast<uint32_t>(place);
}

void* cardMemory(uint32_t address, size_t length) {
    const auto start = reinterpret_cast<uintptr_t>(region);
    if (!region || address < start || address - start > card_memory_size ||
        length > card_memory_size - (address - start))
        return nullptr;
    return reinterpret_cast<void*>(static_cast<uintptr_t>(address));
}

bool readable(const void* address, size_t length) {
    if (length == 0) return true;
    constexpr uintptr_t page = 4096, word = 8;
    const auto first = reinterpret_cast<uintptr_t>(address);
    if (first < page || first + length < first) return false;
    const int error = errno;
    bool all = true;
    // The host copies the eight bytes of a signal mask in before it refuses the request: a bad address shows as
    // its own error, and nothing is changed.
    constexpr long no_such_request = -1;
    for (uintptr_t place = first & ~(page - 1); all && place < first + length; place += page)
        all = syscall(SYS_rt_sigprocmask, no_such_request, place, nullptr, word) == 0 || errno != EFAULT;
    errno = error;
    return all;
}

} // namespace kernel
