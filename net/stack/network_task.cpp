#include "net/stack/network_task.h"

#include "board/kernel/kernel.h"
#include "net/stack/stack.h"
#include "platform/task.h"

#include <array>

namespace vireo {
namespace {

struct Job {
    void (*routine)(void*);
    void* argument;
};
std::array<Job, network_jobs> jobs; // a ring
size_t next_job = 0, waiting_jobs = 0;
kernel::Semaphore work{0};

void runJob() {
    const Job job = jobs[next_job];
    next_job = (next_job + 1) % jobs.size();
    --waiting_jobs;
    job.routine(job.argument);
}

void netTask() {
    for (;;) {
        const int ticks = stackRun();
        work.wait(ticks);
        work.reset(0);
        for (size_t left = waiting_jobs; left > 0; --left)
            runJob(); // later ones wait until the timers had their turn
    }
}

} // namespace

int netJobAdd(void (*routine)(void*), void* argument) {
    if (waiting_jobs == jobs.size()) return -1;
    jobs[(next_job + waiting_jobs) % jobs.size()] = {routine, argument};
    ++waiting_jobs;
    work.signal();
    return 0;
}

int netTaskStart() {
    constexpr int priority = 50, options = 3, stack_size = 10000;
    return taskSpawn("tNetTask", priority, options, stack_size, netTask) > 0 ? 0 : -1;
}

} // namespace vireo
