#include "platform/semaphore.h"

#include "platform/errors.h"
#include "platform/io.h"
#include "platform/kernel_layer.h"
#include "platform/task_record.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace vireo {

// Each stands on one kernel semaphore, which holds the count and the waiting tasks and changes both in one step.
struct Semaphore {
    enum Kind { none, binary, mutex, counting } kind = none;
    int options = 0;
    kernel::Semaphore* native = nullptr;
    TaskId holder = -1; // of a mutex
    int times_held = 0;
    int takers = 0; // tasks inside `semTake`
    uint32_t serial = 0;
    Semaphore* next_free = nullptr;
};

namespace {

// They never leave this table, so that an old or wrong pointer is seen for what it is.
Semaphore pSemTbl[most_kernel_semaphores];
int never_used = 0;
Semaphore* freed = nullptr;
uint32_t last_serial = 0;

bool exists(const Semaphore* semaphore) {
    const auto offset = reinterpret_cast<uintptr_t>(semaphore) - reinterpret_cast<uintptr_t>(pSemTbl);
    return offset < sizeof pSemTbl && offset % sizeof(Semaphore) == 0 && semaphore->kind != Semaphore::none;
}

unsigned shown(const void* address) {
    return static_cast<unsigned>(reinterpret_cast<uintptr_t>(address));
}

Semaphore* create(Semaphore::Kind kind, int options, int count) {
    kernel::Semaphore* native = eztSemCreate(count);
    Semaphore* semaphore = freed ? freed : never_used < most_kernel_semaphores ? &pSemTbl[never_used] : nullptr;
    if (!native || !semaphore) {
        printf("%s: eztSemCreate() returned 0. Out of semaphores\n",
               kind == Semaphore::mutex ? "semMInit" : "semBInit");
        printf("\nAddress of semVslTableShow: %p", reinterpret_cast<void*>(semVslTableShow));
        printf("\nAddress of iosFdShow :%p", reinterpret_cast<void*>(iosFdShow));
        eztSemDestroy(native);
        return nullptr;
    }
    if (semaphore == freed)
        freed = semaphore->next_free;
    else
        ++never_used;
    *semaphore = {.kind = kind, .options = options, .native = native, .serial = ++last_serial};
    return semaphore;
}

// Hands a signal on. Whoever gets it is marked, so that it is not lost when that task is deleted before it runs.
void signal(const Semaphore& semaphore) {
    if (semaphore.kind != Semaphore::counting && semaphore.native->count() > 0) return; // full
    if (Task* next = taskOfThread(semaphore.native->firstWaiter())) next->granted = true;
    semaphore.native->signal();
}

void release(Semaphore& mutex) {
    mutex.holder = -1;
    mutex.times_held = 0;
    signal(mutex);
}

void letGoAll(const Semaphore& semaphore) {
    TaskLock lock; // nobody comes back for more while the others are let go
    while (semaphore.native->firstWaiter() >= 0)
        semaphore.native->signal();
}

int invalid() {
    return fail(error_semaphore_invalid);
}

int refuseTake(const Semaphore* semaphore, int result) {
    const Task& self = currentTask();
    if (!semaphore)
        printf("semTake: ERROR (vslSemPtr = NULL). taskIdSelf(0x%x), tcb->tid(%d), tidself(%d)\n",
               static_cast<unsigned>(self.id), self.thread, kernel::self());
    else
        printf("semTake: ERROR ( taskId(0x%x), taskIdSelf(0x%x), tcb->tid(%d), tidself(%d), vslSemPtr(%p), "
               "result(%d))\n",
               static_cast<unsigned>(self.id), static_cast<unsigned>(self.id), self.thread, kernel::self(),
               static_cast<const void*>(semaphore), result);
    return invalid();
}

int refuseGive(const Semaphore* semaphore) {
    const Task& self = currentTask();
    printf("semGive: ERROR ( taskIdSelf(0x%x), tcb->tid(%d), tidself(%d), vslSemPtr(%p), result(%d))\n",
           static_cast<unsigned>(self.id), self.thread, kernel::self(), static_cast<const void*>(semaphore),
           -1);
    return invalid();
}

} // namespace

Semaphore* semBCreate(int options, int full) {
    return create(Semaphore::binary, options, full ? 1 : 0);
}
Semaphore* semMCreate(int options) {
    return create(Semaphore::mutex, options, 1);
}
Semaphore* semCCreate(int options, int count) {
    return create(Semaphore::counting, options, std::max(count, 0));
}

int semTake(Semaphore* semaphore, int ticks) {
    if (!exists(semaphore)) return refuseTake(semaphore, -1);
    if (kernel::inInterrupt()) // there is no task that could hold or wait
        return semaphore->kind != Semaphore::mutex && eztSemTake(semaphore->native, 0) == 0 ? 0 : -1;

    Task& self = currentTask();
    if (semaphore->kind == Semaphore::mutex && semaphore->holder == self.id) {
        ++semaphore->times_held;
        return 0;
    }
    self.pending = semaphore;
    self.granted = semaphore->native->count() > 0;
    ++semaphore->takers;
    const int result = eztSemTake(semaphore->native, ticks);
    if (self.pending != semaphore) return error_semaphore_deleted;
    self.pending = nullptr;
    --semaphore->takers;

    if (result == ezt_timed_out) return fail(error_time_out);
    if (result != 0) return refuseTake(semaphore, result);
    if (semaphore->kind == Semaphore::mutex) {
        semaphore->holder = self.id;
        semaphore->times_held = 1;
        ++self.mutexes_held;
    }
    return 0;
}

int semGive(Semaphore* semaphore) {
    if (!semaphore) {
        const Task& self = currentTask();
        printf("*** semGive - vslSemPtr = NULL. taskIdSelf(0x%x), tcb->tid(%d), tidself(%d)\n",
               static_cast<unsigned>(self.id), self.thread, kernel::self());
        return 0;
    }
    if (!exists(semaphore)) return refuseGive(semaphore);
    if (semaphore->kind != Semaphore::mutex) {
        signal(*semaphore);
        return 0;
    }
    Task& self = currentTask();
    if (kernel::inInterrupt() || semaphore->holder != self.id) return refuseGive(semaphore);
    if (--semaphore->times_held > 0) return 0;
    --self.mutexes_held;
    release(*semaphore);
    return 0;
}

int semFlush(Semaphore* semaphore) {
    if (!exists(semaphore)) return invalid();
    if (semaphore->kind != Semaphore::mutex) letGoAll(*semaphore);
    return 0;
}

int semDelete(Semaphore* semaphore) {
    if (!exists(semaphore)) return invalid();
    TaskLock lock; // those who wait run when it is gone, and see that
    if (semaphore->takers > 0)
        forEachTask([=](Task& task) {
            if (task.pending == semaphore) task.pending = nullptr;
        });
    if (Task* holder = semaphore->holder == -1 ? nullptr : findTask(semaphore->holder)) --holder->mutexes_held;
    eztSemDestroy(semaphore->native);
    semaphore->kind = Semaphore::none;
    semaphore->next_free = freed;
    freed = semaphore;
    return 0;
}

// A deleted task runs no more. Was it given something in the last moment, others get it; and what it held while it was
// ended would stay locked for ever.
void forgetTask(Task& task) {
    if (Semaphore* semaphore = std::exchange(task.pending, nullptr)) {
        --semaphore->takers;
        if (task.granted) signal(*semaphore);
    }
    if (task.mutexes_held == 0) return;
    for (int i = 0; i < never_used; ++i)
        if (exists(&pSemTbl[i]) && pSemTbl[i].holder == task.id) release(pSemTbl[i]);
    task.mutexes_held = 0;
}

TaskId semHolder(const Semaphore* semaphore) {
    return exists(semaphore) ? semaphore->holder : -1;
}

// -------------------------------------------------------------------------------------------------- looking at them

static const char* holderName(const Semaphore& semaphore, const char* nobody) {
    const char* name = semaphore.holder == -1 ? nullptr : taskName(semaphore.holder);
    return name ? name : nobody;
}

int semShow(Semaphore* semaphore, int level) {
    if (!exists(semaphore)) return invalid();
    const int indent = 0, options = semaphore->options, kind = semaphore->kind;
    const int value = semaphore->native->count();
    printf("%*ssemaphore %p\n", indent, "", static_cast<void*>(semaphore));
    printf("%*soptions 0x%x (%d)\n", indent, "", static_cast<unsigned>(options), options);
    printf("%*ssemType 0x%x (%d)\n", indent, "", static_cast<unsigned>(kind), kind);
    printf("%*svslSem 0x%x (%d)\n", indent, "", shown(semaphore->native),
           static_cast<int>(shown(semaphore->native)));
    printf("%*ssemHolder 0x%x name %s\n", indent, "", static_cast<unsigned>(semaphore->holder),
           holderName(*semaphore, "nobody"));
    printf("%*smutexCount 0x%x (%d)\n", indent, "", static_cast<unsigned>(semaphore->times_held),
           semaphore->times_held);
    printf("%*ssemValue 0x%x (%d)\n", indent, "", static_cast<unsigned>(value), value);
    if (level != 0) eztSemShow(semaphore->native);
    return 0;
}

int semVslTableShow() {
    std::vector<const Semaphore*> all;
    for (int i = 0; i < never_used; ++i)
        if (exists(&pSemTbl[i])) all.push_back(&pSemTbl[i]);
    std::ranges::sort(all, std::ranges::greater(), &Semaphore::serial); // the newest first
    constexpr const char* kinds[] = {"Bad Type", "Binary", "Mutex", "Counting"};
    for (const Semaphore* each : all)
        printf("Sem: %p eztSem 0x%x type %s owner %s mutex count %d\n", static_cast<const void*>(each),
               shown(each->native), kinds[each->kind], holderName(*each, "Nobody"), each->times_held);
    printf("Total: %d\n", static_cast<int>(all.size()));
    return 0;
}

} // namespace vireo
