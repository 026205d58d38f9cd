#include "net/appletalk/timers.h"

#include <algorithm>

namespace vireo {

uint64_t Timers::next() const {
    uint64_t first = never;
    for (const Timer* timer : running_)
        first = std::min(first, timer->due_);
    return first;
}

void Timers::advance(uint64_t now) {
    while (next() <= now) {
        Timer* const timer = *std::ranges::find(running_, next(), [](const Timer* each) { return each->due_; });
        now_ = std::max(now_, timer->due_);
        timer->stop();
        const std::function<void()> action = timer->action_; // it may be the end of the timer itself
        action();
    }
    now_ = std::max(now_, now);
}

void Timer::start(uint64_t milliseconds) {
    stop();
    due_ = timers_.now_ + milliseconds;
    timers_.running_.push_back(this);
}

void Timer::stop() {
    std::erase(timers_.running_, this);
    due_ = Timers::never;
}

} // namespace vireo
