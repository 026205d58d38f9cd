#pragma once

// What is to happen later. Whoever owns the times tells them how late it is, and asks when it is to do so again:
//
//     Timers timers;
//     Timer retry(timers, [&] { sendAgain(); });
//     retry.start(2000);
//     ...
//     timers.advance(now); // calls it when 2 seconds have passed

#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

namespace vireo {

class Timer;

// All in milliseconds.
class Timers {
public:
    static constexpr uint64_t never = UINT64_MAX;

    uint64_t now() const { return now_; }
    uint64_t next() const; // when the first of them is due, or `never`
    void advance(uint64_t now);

private:
    friend class Timer;
    uint64_t now_ = 0;
    std::vector<Timer*> running_;
};

class Timer {
public:
    Timer(Timers& timers, std::function<void()> action) : timers_(timers), action_(std::move(action)) {}
    ~Timer() { stop(); }
    Timer(const Timer&) = delete;

    void start(uint64_t milliseconds); // anew when it runs already
    void stop();
    bool runs() const { return due_ != Timers::never; }

private:
    friend class Timers;
    Timers& timers_;
    std::function<void()> action_;
    uint64_t due_ = Timers::never;
};

} // namespace vireo
