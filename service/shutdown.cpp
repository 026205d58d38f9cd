#include "service/shutdown.h"

#include "datastore/dm.h"
#include "datastore/log.h"
#include "datastore/nm.h"
#include "datastore/persistence.h"
#include "platform/task.h"
#include "printerlink/pml_access.h"
#include "printerlink/start.h"
#include "settings/system.h"

namespace vireo {

namespace {

bool wakes_printer_to_end = false, has_started = false;

struct Phase {
    Key request, answer;
    int seconds;
    LogCode no_notifications, no_filter;
};
constexpr Phase applications{key_shutdown_applications, key_applications_stopped, 25, 0x2F010086, 0x2F01008A};
constexpr Phase services{key_shutdown_services, key_services_stopped, 5, 0x2F0100F0, 0x2F0100F4};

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

// Tells everybody who follows the request, and waits for as many answers.
int stop(const Phase& phase) {
    const int answers = open(nm_device, open_read_only);
    if (answers < 0) logFatal(phase.no_notifications, "the system cannot be ended in order");
    if (nmAddFilter(answers, phase.answer) < 0)
        logFatal(phase.no_filter, "the system cannot be ended in order");
    const uint64_t end = tick64Get() + static_cast<uint64_t>(ticksIn(phase.seconds));
    int owed = dmSetUint32(phase.request, 1);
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

void shutdownInit(bool wakes_printer) {
    wakes_printer_to_end = wakes_printer;
    for (Key key :
         {key_shutdown_applications, key_applications_stopped, key_shutdown_services, key_services_stopped})
        dmKeepUint32(key, 0);
}

void shutdownPossible() {
    has_started = true;
}

int shutdownApps() {
    if (wakes_printer_to_end) wakeUpPrinter();
    return stop(applications);
}

int shutdownServices(int mode) {
    if (stop(services) != 0) return -1;
    printf("sysBspShutdown() not present! shutdown needs it! shutdown\n");
    dmFileOpsShutdown();
    bpShutdown(mode);
}

int shutdownAll(int mode) {
    return shutdownApps() != 0 ? -1 : shutdownServices(mode);
}

// A card that still starts has nothing to save, and perhaps not yet what an orderly end needs.
void switchOff() {
    if (has_started) shutdownAll(0);
}

} // namespace vireo
