#include "frontpanel/context.h"

#include "datastore/dm.h"
#include "datastore/waiter.h"
#include "platform/task.h"

#include <utility>

namespace vireo {

namespace {

// A commit may still be under way: these wait until nobody writes.
void startReset(const char* task, int (*reset)(TmSession)) {
    constexpr int priority = 51, stack_size = 0x4000;
    taskSpawn(task, priority, 0, stack_size, [reset] {
        Waiter waiter{loamKeyTMSessionStatus};
        while (reset(0) == tm_busy)
            waiter.nextChange();
    });
}

// Tries until it is done, for three seconds at most: a person stands there.
template<class Try>
bool patiently(Try is_done) {
    Waiter waiter{loamKeyTMSessionStatus};
    const uint64_t end = tickIn(3);
    while (!is_done()) {
        if (tick64Get() >= end) return false;
        waiter.until(end);
        waiter.wait();
        waiter.dropChanges();
    }
    return true;
}

// What was saved with a new address is written as soon as the network's services have stopped.
bool isAllSavedWritten() {
    return !tmConfiguratorId(dmGetUint32D(loamKeyTransMgrReConfigSession, 0));
}

} // namespace

void MenuContext::begin() {
    patiently(isAllSavedWritten);
    int error;
    session_ = tmOpenSession(source_front_panel | session_read_only, &error);
    writes_ = false;
}

bool MenuContext::enableReadWrite() {
    if (writes_) return true;
    int error = 0;
    TmSession session = 0;
    if (!patiently([&] { return session = tmOpenSession(source_front_panel | session_read_write, &error); }))
        return false;
    tmAbort(std::exchange(session_, session));
    return writes_ = true;
}

bool MenuContext::commit() {
    int result = 0;
    const bool done = !writes_ || tmCommit(std::exchange(session_, 0), &result) >= 0;
    if (done && resets_security)
        startReset("tsecurityReset", resets_security);
    else if (done && resets_dot1x)
        startReset("t8021XReset", resets_dot1x);
    resets_security = resets_dot1x = nullptr;
    if (writes_) begin();
    return done;
}

} // namespace vireo
