// Work beside the card, on host threads that are kept for the next.

#include "board/kernel/scheduler.h"

#include <cassert>
#include <semaphore>
#include <thread>
#include <utility>

namespace kernel {

struct Helper {
    std::binary_semaphore called{0};
    Thread* thread = nullptr; // that waits for it
    const std::function<void()>* work = nullptr;
    int error_number = 0; // after the work
};

static std::vector<Helper*> free_helpers;
static thread_local Thread* guest = nullptr; // whose work this host thread does

Thread* threadOfHelper() {
    return guest;
}

static void help(Helper* self) {
    while (true) {
        self->called.acquire();
        guest = self->thread;
        (*self->work)();
        self->error_number = errno;
        Thread* const thread = std::exchange(guest, nullptr);
        thread->next = doorbell.arrivals.load();
        while (!doorbell.arrivals.compare_exchange_weak(thread->next, thread)) {
        }
        doorbell.ring();
    }
}

void outside(const std::function<void()>& work) {
    assert(!scheduler.in_interrupt);
    if (free_helpers.empty()) {
        free_helpers.push_back(new Helper);
        std::thread(help, free_helpers.back()).detach();
    }
    Thread* const self = scheduler.running;
    self->helper = free_helpers.back();
    free_helpers.pop_back();
    self->state = Thread::State::outside;
    self->helper->thread = self;
    self->helper->work = &work;
    holdClock();
    self->helper->called.release();
    scheduler.dispatch();
    errno = self->outcome;
}

void returnHelper(Thread* thread) {
    thread->outcome = thread->helper->error_number;
    free_helpers.push_back(std::exchange(thread->helper, nullptr));
}

} // namespace kernel
