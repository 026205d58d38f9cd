#include "platform/attempt.h"

#include "platform/semaphore.h"

#include <memory>

namespace vireo {

bool attempt(int seconds, std::function<void()> work) {
    const std::shared_ptr<Semaphore> ended(semBCreate(0, 0), semDelete);
    int priority = 0;
    taskPriorityGet(0, &priority);
    const TaskId task = ended ? taskSpawn("attempt", priority, 0, 0,
                                          [ended, work = std::move(work)] {
                                              work();
                                              semGive(ended.get());
                                          })
                              : -1;
    return task > 0 && semTake(ended.get(), seconds * sysClkRateGet()) == 0;
}

} // namespace vireo
