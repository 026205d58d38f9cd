#include "platform/errors.h"
#include "platform/io.h"
#include "platform/task_record.h"

#include <algorithm>
#include <bit>

namespace vireo {

namespace {

constexpr int words = select_size / 32;

// The select that a task is in. It outlives the task: a wake-up that comes too late finds another round here.
struct Selection {
    TaskId task = 0;
    uint32_t round = 0;
    bool open = false;
    fd_set ready[2]; // by SelectType
    kernel::Semaphore woken{0};
};
Selection selections[kernel::max_threads];

Selection* selectionOf(const SelectNode& node) {
    const Task* task = findTask(static_cast<TaskId>(node.task));
    if (!task || node.task == 0) return nullptr;
    Selection& selection = selections[task->thread];
    return selection.open && selection.task == task->id && selection.round == node.round ? &selection : nullptr;
}

int toTicks(const timeval& time) {
    constexpr int64_t microseconds_per_tick = 1'000'000 / kernel::ticks_per_second;
    return ticksIn(time.tv_sec, time.tv_usec + microseconds_per_tick - 1); // rounded up
}

// Tells the devices of a set that somebody waits for them, or does no longer. Stops at the first that refuses.
template<class Visitor>
bool forEach(const fd_set* set, int width, Visitor visit) {
    if (!set) return true;
    for (int word = 0; word * 32 < width; ++word)
        for (uint32_t bits = set->bits[word]; bits; bits &= bits - 1) {
            const int descriptor = word * 32 + std::countr_zero(bits);
            if (descriptor < width && !visit(descriptor)) return false;
        }
    return true;
}

class Select {
public:
    Select(int width, const fd_set* read, const fd_set* write)
        : width_(width), asked_{read, write}, task_(currentTask()), selection_(selections[task_.thread]) {
        selection_.task = task_.id;
        ++selection_.round;
        selection_.open = true;
        for (fd_set& ready : selection_.ready)
            FD_ZERO(&ready);
        selection_.woken.reset(0);
    }

    // Some are ready at once: their devices wake us from inside the call, or answer 1.
    bool begin() {
        return everyOne([this](int descriptor, SelectNode node) {
            const int answer = ioctl(descriptor, fio_select, &node);
            if (answer == 1) selWakeup(node);
            return answer >= 0;
        });
    }

    void wait(int ticks) { selection_.woken.wait(ticks); }

    void end() {
        selection_.open = false;
        const int error = errno;
        everyOne([](int descriptor, SelectNode node) {
            ioctl(descriptor, fio_unselect, &node);
            return true;
        });
        errno = error;
    }

    int result(fd_set* set, SelectType type) const {
        int count = 0;
        if (!set) return 0;
        for (int word = 0; word * 32 < width_; ++word) {
            if (!set->bits[word]) continue;
            set->bits[word] &= selection_.ready[static_cast<int>(type)].bits[word];
            count += std::popcount(set->bits[word]);
        }
        return count;
    }

private:
    int width_;
    const fd_set* asked_[2];
    Task& task_;
    Selection& selection_;

    template<class Visitor>
    bool everyOne(Visitor visit) {
        for (SelectType type : {SelectType::read, SelectType::write}) {
            const bool all = forEach(asked_[static_cast<int>(type)], width_, [&](int descriptor) {
                return visit(descriptor,
                             SelectNode{static_cast<uint32_t>(task_.id), selection_.round, descriptor, type});
            });
            if (!all) return false;
        }
        return true;
    }
};

} // namespace

bool selWaits(const SelectNode& node) {
    return selectionOf(node) != nullptr;
}

bool selWakeup(const SelectNode& node) {
    Selection* selection = selectionOf(node);
    if (!selection) return false;
    FD_SET(node.descriptor, &selection->ready[static_cast<int>(node.type)]);
    if (selection->woken.count() == 0) selection->woken.signal();
    return true;
}

int select(int width, fd_set* read, fd_set* write, fd_set* except, const timeval* time_out) {
    if (width < 0 || width > select_size || (time_out && (time_out->tv_sec < 0 || time_out->tv_usec < 0)))
        return fail(error_invalid);

    Select select(width, read, write);
    const bool begun = select.begin();
    if (begun) select.wait(time_out ? toTicks(*time_out) : kernel::forever);
    select.end();
    if (!begun) return -1;
    if (except) FD_ZERO(except); // no device has exceptional conditions
    return select.result(read, SelectType::read) + select.result(write, SelectType::write);
}

} // namespace vireo
