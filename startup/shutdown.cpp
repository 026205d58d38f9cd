#include "startup/shutdown.h"

#include "datastore/dm.h"
#include "datastore/log.h"
#include "datastore/nm.h"
#include "datastore/persistence.h"
#include "datastore/system_keys.h"
#include "platform/task.h"
#include "printerlink/pml_access.h"
#include "printerlink/start.h"
#include "startup/sequence.h"

namespace vireo {

namespace {

constexpr LogCode report_no_notifications = 0x2F010086, report_no_filter = 0x2F01008A;
constexpr int seconds_for_applications = 25, seconds_for_services = 5;

// A printer that sleeps would lose what is still on its way to it.
void wakeUpPrinter() {
    constexpr uint32_t power_state[] = {1, 1, 1, 2}, changes_when_awake[] = {1, 1, 2, 5};
    constexpr uint8_t type_set = 4, type_get = 8;
    constexpr uint32_t asleep = 2, time_out = 2'000'000;
    constexpr int patience_seconds = 16;
    uint8_t state[4] = {}, before[4] = {}, now[4] = {};
    if (pmlAccessGet(power_state, 4, type_get, state, sizeof state, time_out) < 1 || state[0] != asleep) return;
    pmlAccessGet(changes_when_awake, 4, type_get, before, sizeof before, time_out);
    const uint8_t awake = 1;
    if (pmlAccessSet(power_state, 4, type_set, &awake, sizeof awake, time_out) != 0) return;
    for (int second = 0; second < patience_seconds; ++second) {
        taskDelay(sysClkRateGet());
        if (pmlAccessGet(changes_when_awake, 4, type_get, now, sizeof now, time_out) > 0 && now[0] != before[0])
            return;
    }
}

// Tells everybody who follows `request`, and waits for as many answers.
int stopPhase(Key request, Key answer, int seconds) {
    const int answers = open(nm_device, open_read_only);
    if (answers < 0) logFatal(report_no_notifications, "the system cannot be ended in order");
    if (nmAddFilter(answers, answer) < 0) logFatal(report_no_filter, "the system cannot be ended in order");
    const uint64_t end = tick64Get() + static_cast<uint64_t>(seconds * sysClkRateGet());
    int owed = dmSetUint32(request, 1);
    while (owed > 0 && tick64Get() < end) {
        fd_set ready;
        FD_SET(answers, &ready);
        const timeval second{1, 0};
        if (select(answers + 1, &ready, nullptr, nullptr, &second) < 0) {
            close(answers);
            return -1;
        }
        for (Notification one; owed > 0 && nmRead(answers, &one);)
            --owed;
    }
    close(answers);
    return 0;
}

} // namespace

void shutdownInit() {
    for (Key key :
         {key_shutdown_applications, key_applications_stopped, key_shutdown_services, key_services_stopped})
        dmKeepUint32(key, 0);
}

int shutdownApps() {
    if (this_product.wakes_printer_to_end) wakeUpPrinter();
    return stopPhase(key_shutdown_applications, key_applications_stopped, seconds_for_applications);
}

int shutdownServices(int mode) {
    if (stopPhase(key_shutdown_services, key_services_stopped, seconds_for_services) != 0) return -1;
    dmFileOpsShutdown();
    bpShutdown(mode);
}

int shutdownAll(int mode) {
    return shutdownApps() != 0 ? -1 : shutdownServices(mode);
}

void switchOff() {
    shutdownAll(0);
}

} // namespace vireo
