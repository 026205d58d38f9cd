#include "diagnostics/load_job.h"

#include <cstdlib>

namespace vireo {

void LoadJob::start() {
    constexpr int priority = 70, stack_size = 0x4000;
    if (runs_) return;
    runs_ = true;
    stops_ = false;
    const int task = taskSpawn(name_, priority, 0, stack_size, [this] {
        run();
        runs_ = false;
    });
    if (task < 0) runs_ = false;
}

void randomDelay(int least, int most) {
    taskDelay(least + std::rand() % (most - least + 1));
}

std::string countLine(const char* what, int count) {
    return std::string("        ") + what + ": " + std::to_string(count);
}

} // namespace vireo
