// Threads as the rest of the card sees them, and the POSIX threads that carry them.

#include "board/kernel/scheduler.h"

#include <algorithm>
#include <cassert>
#include <csignal>
#include <cstring>
#include <linux/futex.h>
#include <sched.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace kernel {

thread_local Thread* this_thread = nullptr;

namespace {

constexpr size_t least_stack = 128 * 1024;
constexpr size_t signal_stack_size = 64 * 1024;

cpu_set_t whole_machine, one_processor;
bool pinning = false;

// ----------------------------------------------------------------------------------------------- the host's side

// A crash of the task is looked at on a stack of its own, since its own may be what overflowed.
stack_t useSignalStack(stack_t next) {
    stack_t before{};
    sigaltstack(&next, &before);
    return before;
}

// Runs the thread's entry. A thread that is ended comes back here from wherever it waits; so nothing may be kept in
// this frame.
void runEntry() {
    if (setjmp(this_thread->end) != 0) return;
    awaitBaton(this_thread);
    scheduler.joinEnded();
    errno = this_thread->error_number;
    this_thread->entry(this_thread->argument);
}

void* carry(void* argument) {
    auto* thread = static_cast<Thread*>(argument);
    this_thread = thread;
    prctl(PR_SET_NAME, thread->name); // for the host's tools, which show 15 characters
    pin(true);
    void* memory = mmap(nullptr, signal_stack_size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory != MAP_FAILED) useSignalStack({.ss_sp = memory, .ss_flags = 0, .ss_size = signal_stack_size});

    runEntry();
    if (!thread->removed) scheduler.finish(thread);

    if (memory != MAP_FAILED) {
        useSignalStack({.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0});
        munmap(memory, signal_stack_size);
    }
    return nullptr;
}

long futex(std::atomic<Baton>* word, int operation, uint32_t value) {
    return syscall(SYS_futex, word, operation | FUTEX_PRIVATE_FLAG, value, nullptr, nullptr, 0);
}

} // namespace

bool startHostThread(Thread* thread, size_t stack) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
#ifdef __SANITIZE_ADDRESS__
    stack *= 3; // frames are padded
#endif
    const size_t page = 4096;
    pthread_attr_setstacksize(&attributes, (std::max(stack, least_stack) + page - 1) / page * page);
    const int error = pthread_create(&thread->host, &attributes, carry, thread);
    pthread_attr_destroy(&attributes);
    return error == 0;
}

void forgetHostThread(Thread* thread) {
    pthread_join(thread->host, nullptr);
}

void passBaton(Thread* thread, Baton baton) {
    thread->baton.store(baton, std::memory_order_release);
    futex(&thread->baton, FUTEX_WAKE, 1);
}

void awaitBaton(Thread* thread) {
    Baton baton;
    while ((baton = thread->baton.load(std::memory_order_acquire)) == Baton::none)
        futex(&thread->baton, FUTEX_WAIT, static_cast<uint32_t>(Baton::none));
    thread->baton.store(Baton::none, std::memory_order_relaxed);
    if (baton == Baton::end) longjmp(thread->end, 1);
}

void pin(bool pinned) {
    if (pinning) sched_setaffinity(0, sizeof(cpu_set_t), pinned ? &one_processor : &whole_machine);
}

// ------------------------------------------------------------------------------------------------------- start

static bool is_started = false;

bool started() {
    return is_started;
}

void start(const Options& options) {
    assert(!is_started);
    doorbell.descriptor = eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC);
    assert(doorbell.descriptor >= 0);
    setClock(options.clock, options.speed);

    sched_getaffinity(0, sizeof whole_machine, &whole_machine);
    CPU_ZERO(&one_processor);
    CPU_SET(static_cast<size_t>(sched_getcpu()), &one_processor);
    pinning = options.pinned;
    pin(true);

    auto* boot = new Thread;
    boot->id = 0;
    std::strcpy(boot->name, "boot");
    boot->state = Thread::State::running;
    boot->host = pthread_self();
    scheduler.threads[0] = boot;
    scheduler.running = boot;
    scheduler.timers.reserve(max_threads);
    this_thread = boot;
    installCrashHandlers();
    is_started = true;
}

void halt(int exit_code) {
    _exit(exit_code);
}

// ----------------------------------------------------------------------------------------------------- threads

static Thread* find(int id) {
    Thread* thread = id >= 0 && id < max_threads ? scheduler.threads[id] : nullptr;
    return thread && !thread->removed ? thread : nullptr;
}

int createThread(const ThreadStart& start) {
    KeepErrno keep;
    assert(start.entry && start.level >= lowest_level && start.level <= highest_level);
    Thread** slot = std::find(std::begin(scheduler.threads), std::end(scheduler.threads), nullptr);
    if (slot == std::end(scheduler.threads)) return -no_thread_slot;

    auto* thread = new Thread;
    thread->id = static_cast<int>(slot - scheduler.threads);
    std::strncpy(thread->name, start.name, sizeof thread->name - 1);
    thread->level = thread->own_level = start.level;
    thread->entry = start.entry;
    thread->argument = start.argument;
    if (!startHostThread(thread, start.stack)) {
        delete thread;
        return -no_thread_memory;
    }
    *slot = thread;
    return thread->id;
}

void releaseThread(int id) {
    Thread* thread = find(id);
    assert(thread && thread->state == Thread::State::held);
    scheduler.makeReady(thread);
    scheduler.reconsider();
}

bool removeThread(int id) {
    Thread* thread = find(id);
    if (!thread || id == 0) return false;
    if (thread == scheduler.running) endThread();
    KeepErrno keep;
    thread->removed = true;
    if (thread->state == Thread::State::outside) return true; // it ends when it comes back
    scheduler.unqueue(thread);
    passBaton(thread, Baton::end);
    forgetHostThread(thread);
    scheduler.threads[id] = nullptr;
    delete thread;
    return true;
}

void endThread() {
    assert(this_thread->id != 0 && "the boot thread returns from main instead");
    longjmp(this_thread->end, 1);
}

int self() {
    return this_thread ? this_thread->id : -1;
}
bool exists(int id) {
    return find(id) != nullptr;
}

bool setLevel(int id, int level) {
    Thread* thread = find(id);
    if (!thread) return false;
    assert(level >= lowest_level && level <= highest_level);
    const bool lent = thread->level > thread->own_level;
    thread->own_level = level;
    if (!lent || level > thread->level) scheduler.changeLevel(thread, level);
    scheduler.reconsider();
    return true;
}

int level(int id) {
    const Thread* thread = find(id);
    return thread ? thread->own_level : -1;
}

void yield() {
    Thread* self = scheduler.running;
    if (scheduler.in_interrupt || self->lock != Lock::open) return;
    scheduler.makeReady(self);
    scheduler.dispatch();
}

void sleep(int ticks) {
    if (ticks == 0) return yield();
    Thread* self = scheduler.running;
    self->state = Thread::State::sleeping;
    scheduler.startTimer(self, ticks);
    scheduler.dispatch();
}

bool suspend(int id) {
    Thread* thread = find(id);
    if (!thread) return false;
    if (thread->resumes_kept > 0) {
        --thread->resumes_kept;
        return true;
    }
    if (thread->suspended) return true;
    const bool is_self = thread == scheduler.running;
    const bool was_ready = thread->state == Thread::State::ready;
    if (was_ready) scheduler.unqueue(thread);
    thread->suspended = true;
    if (is_self || was_ready) scheduler.makeReady(thread); // not before it is resumed
    if (is_self) scheduler.dispatch();
    return true;
}

bool resume(int id) {
    Thread* thread = find(id);
    if (!thread) return false;
    if (!thread->suspended) {
        ++thread->resumes_kept;
        return true;
    }
    thread->suspended = false;
    if (thread->runnable) {
        thread->runnable = false;
        scheduler.makeReady(thread);
        scheduler.reconsider();
    }
    return true;
}

static const char* stateName(const Thread& thread) {
    if (thread.suspended) return "SUSPEND";
    switch (thread.state) {
    case Thread::State::held:
    case Thread::State::ready:
    case Thread::State::running:
        return "READY";
    case Thread::State::sleeping:
        return "DELAY";
    case Thread::State::outside:
        return "OUTSIDE";
    default:
        return "PEND";
    }
}

// The lowest page of a stack that was ever touched tells how much of it was needed.
static size_t stackUsedMost(uintptr_t low, size_t size) {
    constexpr size_t page = 4096;
    std::vector<unsigned char> resident((size + page - 1) / page);
    if (mincore(reinterpret_cast<void*>(low), size, resident.data()) != 0) return 0;
    size_t first = 0;
    while (first < resident.size() && !(resident[first] & 1))
        ++first;
    return size - first * page;
}

bool threadInfo(int id, ThreadInfo& info) {
    KeepErrno keep;
    Thread* thread = find(id);
    if (!thread) return false;
    info = {};
    info.id = id;
    std::memcpy(info.name, thread->name, sizeof info.name);
    info.level = thread->own_level;
    info.state = stateName(*thread);
    info.waits_for = thread->waits_for;
    info.entry = thread->entry;
    info.error_number = thread == scheduler.running ? &errno : &thread->error_number;
    pthread_attr_t attributes;
    void* low = nullptr;
    if (pthread_getattr_np(thread->host, &attributes) == 0) {
        pthread_attr_getstack(&attributes, &low, &info.stack_size);
        pthread_attr_destroy(&attributes);
    }
    info.stack_base = reinterpret_cast<uintptr_t>(low) + info.stack_size;
    info.program_counter = thread->program_counter;
    info.stack_pointer = thread == scheduler.running ? reinterpret_cast<uintptr_t>(__builtin_frame_address(0))
                                                     : thread->stack_pointer;
    info.stack_used_most = stackUsedMost(reinterpret_cast<uintptr_t>(low), info.stack_size);
    return true;
}

// ------------------------------------------------------------------------------------------------------- locks

Lock setLock(Lock lock) {
    const Lock before = scheduler.running->lock;
    scheduler.running->lock = lock;
    if (lock < before) scheduler.reconsider();
    return before;
}

Lock lockState() {
    return scheduler.running->lock;
}

// ----------------------------------------------------------------------------------------------- going outside

int waitForHost(int descriptor, short events, int ticks) {
    Thread* self = scheduler.running;
    self->host_descriptor = descriptor;
    self->host_events = events;
    self->outcome = 0;
    self->state = Thread::State::waiting_for_host;
    scheduler.host_waits.push_back(self);
    if (scheduler.pollHost(0) == 0 || self->state == Thread::State::waiting_for_host) {
        if (ticks == 0) {
            scheduler.unqueue(self);
            self->state = Thread::State::running;
            return 0;
        }
        scheduler.startTimer(self, ticks);
    }
    scheduler.dispatch();
    return self->outcome;
}

void leave() {
    KeepErrno keep;
    Thread* self = scheduler.running;
    assert(!scheduler.in_interrupt);
    holdClock();
    self->state = Thread::State::outside;
    scheduler.handOn();
    pin(false);
}

void enter() {
    KeepErrno keep;
    Thread* self = this_thread;
    pin(true);
    Thread* first = doorbell.arrivals.load();
    do {
        self->next = first;
    } while (!doorbell.arrivals.compare_exchange_weak(first, self));
    doorbell.ring();
    awaitBaton(self);
    scheduler.joinEnded();
}

} // namespace kernel
