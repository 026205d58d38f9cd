#include "diagnostics/diagnostics.h"

#include "datastore/dm.h"
#include "datastore/status_list.h"
#include "datastore/waiter.h"
#include "diagnostics/embedded_tests.h"
#include "diagnostics/ping_task.h"
#include "diagnostics/settings.h"
#include "diagnostics/state.h"
#include "platform/task.h"

namespace vireo {

void diagAppSetState(DiagnosticsState state) {
    constexpr uint32_t status_ping = 0x85, status_tests = 0x86;
    // While the tests run, nothing else counts: the network is away.
    constexpr uint32_t highest_status = 0xFF;
    const bool tests = state == diagnostics_tests;
    statusClearRange(key_ipv4_status, tests ? 0 : status_ping, tests ? highest_status : status_tests);
    if (state == diagnostics_ping) statusWarn(key_ipv4_status, status_ping);
    if (tests) statusWarn(key_ipv4_status, status_tests);
    key_diagnostics_state.set(state);
}

namespace {

class DiagnosticsApp {
public:
    void run() {
        restoreDot1x();
        for (;;) {
            if (tests_.running()) waiter_.until(tests_.end());
            waiter_.wait();
            for (Notification change; waiter_.next(&change);)
                change.value == diagnostics_start ? start() : stop();
            if (tests_.running() && hasCome(tests_.end())) key_diagnostics_command.set(diagnostics_stop);
        }
    }

private:
    void start() {
        if (tests_.running()) return;
        const uint32_t tasks = key_diagnostics_tasks.get();
        if (key_diagnostics_state.get() == diagnostics_ping) diagAppStopPing();
        if (tasks & diagnose_ping) return diagAppStartPing();
        if (!tests_.start(tasks)) backToIdle();
    }

    // A ping that has ended by itself has done all this.
    void stop() {
        const bool pings = key_diagnostics_state.get() == diagnostics_ping;
        if (!pings && !tests_.running()) return;
        if (pings) diagAppStopPing();
        if (tests_.running()) tests_.stop();
        const bool starts_again = key_diagnostics_command.get() == diagnostics_start; // with what is chosen now
        if (!starts_again) key_diagnostics_tasks.set(0);
    }

    void backToIdle() {
        diagAppSetState(diagnostics_idle);
        key_diagnostics_tasks.set(0);
        key_diagnostics_command.set(diagnostics_stop);
    }

    Waiter waiter_{key_diagnostics_command};
    EmbeddedTests tests_;
};

void diagApp() {
    static DiagnosticsApp app;
    app.run();
}

} // namespace

int diagAppStartUp() {
    constexpr int priority = 70, stack_size = 0x4000;
    if (createDiagAppKeys() < 0) return -1;
    return taskSpawn("tDiagApp", priority, 0, stack_size, diagApp) < 0 ? -1 : 0;
}

bool isDiagLoopBackRunning() {
    return dmGetUint32D(key_diagnostics_tasks, 0) & diagnose_lan;
}

} // namespace vireo
