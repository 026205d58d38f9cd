/*
 * Calls registered routines one after another in a single task, with a pause of half a second
 * between rounds, until shutdown is requested. Deleting a poll only marks it; the task drops it
 * before its next round.
 */
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "platform/task.h"
#include "service/shutdown.h"
#include "settings/system.h"

#include <list>

namespace vireo {

namespace {

struct Poll {
    PollRoutine routine;
    intptr_t arguments[4];
    bool deleted = false;

    bool is(PollRoutine r, const intptr_t (&a)[4]) const {
        // A marked poll no longer matches, so one registered twice takes two deletions.
        return !deleted && routine == r && std::equal(a, a + 4, arguments);
    }
};

// A poll may be deleted from inside its own routine, so it only leaves the list between two rounds.
std::list<Poll> active_polls;
int shutdown_requests = -1;
bool shutdown_seen = false;

void bgPoller() {
    // Protects the task from deletion until it has counted itself as stopped.
    taskSafe();
    while (!isShuttingDown()) {
        active_polls.remove_if([](const Poll& poll) { return poll.deleted; });
        for (Poll& poll : active_polls) {
            // Asked before each routine, so a shutdown does not wait for the rest of the round.
            if (isShuttingDown()) break;
            const auto& a = poll.arguments;
            if (!poll.deleted) poll.routine(a[0], a[1], a[2], a[3]);
        }
        taskDelay(sysClkRateGet() / 2);
    }
    dmIncrement(key_services_stopped, 1);
    taskUnsafe();
}

} // namespace

int bgPollInit() {
    return taskSpawn("tbgPoller", 60, 0, 1524, bgPoller) == -1 ? -1 : 0;
}

void bgPollNmOpen() {
    if (shutdown_requests > 0) return;
    shutdown_requests = open(nm_device, open_read_only);
    nmAddFilter(shutdown_requests, key_shutdown_services);
}

int bgPollCreatePoll(PollRoutine routine, intptr_t a1, intptr_t a2, intptr_t a3, intptr_t a4) {
    active_polls.push_back({routine, {a1, a2, a3, a4}});
    return 0;
}

int bgPollDeletePoll(PollRoutine routine, intptr_t a1, intptr_t a2, intptr_t a3, intptr_t a4) {
    for (Poll& poll : active_polls) {
        if (!poll.is(routine, {a1, a2, a3, a4})) continue;
        poll.deleted = true;
        return 0;
    }
    errno = -1;
    return -1;
}

bool isShuttingDown() {
    Notification request;
    if (!shutdown_seen && shutdown_requests > 0 && nmRead(shutdown_requests, &request))
        shutdown_seen = request.value == 1;
    return shutdown_seen;
}

} // namespace vireo
