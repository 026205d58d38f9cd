#include "platform/io.h"
#include "platform/kernel_layer.h"

#include <algorithm>
#include <iterator>

namespace vireo {

namespace {

constexpr int free_mark = 127; // the count that a semaphore shows while nobody has it

struct Slot {
    kernel::Semaphore semaphore{free_mark};
    Slot* next_free = nullptr;
    bool used = false;
};
Slot eztSemArray[most_kernel_semaphores];
int never_used = 0; // slots from here on have not been handed out yet
Slot* freed = nullptr;

const char* threadName(int thread) {
    static kernel::ThreadInfo info;
    return kernel::threadInfo(thread, info) ? info.name : "nobody";
}

} // namespace

kernel::Semaphore* eztSemCreate(int initial) {
    Slot* slot = freed;
    if (slot) {
        freed = slot->next_free;
    } else if (never_used < most_kernel_semaphores) {
        slot = &eztSemArray[never_used++];
    } else {
        printf("NO AVAILABLE SEMAPHORES!\n");
        return nullptr;
    }
    slot->used = true;
    slot->semaphore.reset(initial);
    return &slot->semaphore;
}

int eztSemDestroy(kernel::Semaphore* semaphore) {
    if (!semaphore) return -1;
    auto* slot = reinterpret_cast<Slot*>(semaphore);
    if (slot < std::begin(eztSemArray) || slot >= std::end(eztSemArray) || !slot->used) return -1;
    const kernel::Lock before = kernel::setLock(std::max(kernel::lockState(), kernel::Lock::dispatch));
    while (semaphore->firstWaiter() >= 0)
        semaphore->signal();
    semaphore->reset(free_mark);
    slot->used = false;
    slot->next_free = freed;
    freed = slot;
    kernel::setLock(before);
    return 0;
}

int eztSemTake(kernel::Semaphore* semaphore, int ticks) {
    if (!semaphore) return -1;
    switch (semaphore->wait(ticks < 0 ? kernel::forever : ticks)) {
    case kernel::Semaphore::Result::taken:
        return 0;
    case kernel::Semaphore::Result::timed_out:
        return ezt_timed_out;
    default:
        return -1;
    }
}

int eztSemGive(kernel::Semaphore* semaphore) {
    if (!semaphore) return -1;
    if (semaphore->count() <= 0) semaphore->signal();
    return 0;
}

void eztSemShow(const kernel::Semaphore* semaphore) {
    const int count = semaphore->count(), owner = semaphore->owner(), waiter = semaphore->firstWaiter();
    printf("Sem(0x%x), val(0x%x) ", static_cast<unsigned>(reinterpret_cast<uintptr_t>(semaphore)),
           static_cast<unsigned>(count));
    const auto* slot = reinterpret_cast<const Slot*>(semaphore);
    if (slot >= std::begin(eztSemArray) && slot < std::end(eztSemArray) && !slot->used)
        printf("is free and unused\n");
    else if (count == kernel::Semaphore::unlocked_mutex)
        printf("is unlocked, type priority inheritance\n");
    else if (count > 0)
        printf("is unlocked, type non priority inheritance\n");
    else if (!semaphore->isMutex() && waiter < 0)
        printf("is locked with no waiters, type non priority inheritance\n");
    else if (!semaphore->isMutex())
        printf("is locked, type non priority inheritance, first waiter=%s(0x%x)\n", threadName(waiter), waiter);
    else if (waiter < 0)
        printf("is locked, type priority inheritance, owner=%s(0x%x)\n", threadName(owner), owner);
    else {
        printf("is locked, type priority inheritance, owner=%s(0x%x), ", threadName(owner), owner);
        printf("first waiter=%s(0x%x)\n", threadName(waiter), waiter);
    }
    printf("-----------------\n");
}

} // namespace vireo
