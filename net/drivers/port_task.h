#pragma once

// Work on the network port that takes seconds, because a PHY negotiates or the hardware starts anew. It has a task of its own:
// neither the network task nor whoever changes a setting may stand still for so long.

#include "platform/semaphore.h"

#include <atomic>

namespace vireo {

struct PortControl;

class PortTask {
public:
    // In the order in which they are done when several wait
    enum Work : uint32_t {
        restart = 0x01,
        requested_restart = 0x02, // counted, so that the network managers start anew too
        apply_jumpers = 0x04,     // a restart does that too
        loop_back = 0x08,
        check_link = 0x10,
        open_port = 0x20,
        close_port = 0x40
    };

    bool start(PortControl& port); // false: no memory
    void stop();                   // waits for work that has begun
    void queue(Work work);         // what waits already is not done twice; may come from an interrupt handler

    // For whoever stops or changes the hardware, in whatever task: one at a time.
    Semaphore* turn() const { return turn_; }

private:
    void run(PortControl& port);
    Semaphore *wake_ = nullptr, *turn_ = nullptr;
    TaskId task_ = 0;
    std::atomic<uint32_t> wanted_{0};
};

} // namespace vireo
