#include "board/kernel/scheduler.h"

#include <cassert>
#include <unistd.h>

namespace kernel {

Doorbell doorbell;

void Doorbell::ring() {
    rung.store(true);
    if (!idling.load()) return;
    const uint64_t one = 1;
    [[maybe_unused]] const ssize_t written = ::write(descriptor, &one, sizeof one);
}

static struct {
    void (*handler)(void*) = nullptr;
    void* argument = nullptr;
} handlers[max_interrupts];

static bool isVector(int vector) {
    return vector >= 0 && vector < max_interrupts;
}

bool attachInterrupt(int vector, void (*handler)(void*), void* argument) {
    if (!isVector(vector) || !handler) return false;
    handlers[vector] = {handler, argument};
    return true;
}

bool detachInterrupt(int vector) {
    if (!isVector(vector) || !handlers[vector].handler) return false;
    handlers[vector] = {};
    return true;
}

void raiseInterrupt(int vector) {
    assert(isVector(vector));
    doorbell.interrupts.fetch_or(1u << vector);
    doorbell.ring();
}

bool inInterrupt() {
    return scheduler.in_interrupt;
}

void runInterruptHandlers() {
    scheduler.in_interrupt = true;
    while (uint32_t raised = doorbell.interrupts.exchange(0)) {
        for (; raised; raised &= raised - 1) {
            const auto& [handler, argument] = handlers[__builtin_ctz(raised)];
            if (handler) handler(argument);
        }
    }
    scheduler.in_interrupt = false;
}

} // namespace kernel
