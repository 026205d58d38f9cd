#include "diagnostics/embedded_tests.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "diagnostics/settings.h"
#include "diagnostics/state.h"
#include "net/drivers/port_control.h"
#include "page/print_page.h"
#include "settings/addresses.h"
#include "settings/network_port.h"
#include "settings/system.h"
#include "texts/texts.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr int report_no_loopback = 0x08490002;

void delaySeconds(int seconds) {
    taskDelay(seconds * sysClkRateGet());
}

void printLines(const std::vector<std::string>& lines) {
    PrintedText page{.heading = nlsGetString(text_diagnostics, language_printer)};
    for (const std::string& line : lines)
        page.lines.push_back({.text = line.empty() ? " " : line});
    printPage(page);
}

// The port needs about a second, and its state does not show when it is done.
bool diagAppStartLoopback() {
    constexpr int time_to_begin = 3;
    if (dmSetUint32(key_port_loopback, 1) < 0) {
        logError(report_no_loopback, "no tests: the network port cannot loop back");
        return false;
    }
    delaySeconds(time_to_begin);
    return true;
}

// Only a restart ends the loopback. The cable may be out, so the wait for the link has a limit.
void diagAppEmbTestCleanup() {
    constexpr int patience = 60;
    fpDriverRestart(loadedPort());
    for (int seconds = 0; seconds < patience && dmGetUint32D(key_port_driver_state, 0) != mac_open; ++seconds)
        delaySeconds(1);
}

} // namespace

EmbeddedTests::EmbeddedTests()
    : tests_{{{diagnose_lan, lanTest()},
              {diagnose_http, httpTest()},
              {diagnose_snmp, snmpTest()},
              {diagnose_data_path, dataPathTest()}}} {}

bool EmbeddedTests::start(uint32_t tasks) {
    uint32_t address = 0;
    dmGetIpAddr(key_ip_address, &address);
    if (!(dmGetUint32D(key_enabled_stacks, 0) & stack_tcp_ip) || address == 0) {
        printLines({"Unable to execute Diagnostics Embedded Tests.",
                    "Please check the TCP/IP protocol state and the IP address"});
        return false;
    }
    const bool any =
        std::any_of(tests_.begin(), tests_.end(), [&](const Test& test) { return tasks & test.task; });
    if (!any || !diagAppStartLoopback()) return false;
    diagAppSetState(diagnostics_tests);
    hours_ = key_test_hours.get();
    end_ = hours_ ? tick64Get() + uint64_t(hours_) * 3600 * uint64_t(sysClkRateGet()) : 0;
    for (Test& test : tests_)
        if (tasks & test.task) test.job->start();
    return runs_ = true;
}

void EmbeddedTests::stop() {
    for (Test& test : tests_)
        test.job->stop();
    while (std::any_of(tests_.begin(), tests_.end(), [](const Test& test) { return test.job->running(); }))
        delaySeconds(1);
    diagAppEmbTestCleanup();
    printStatistics();
    runs_ = false;
    diagAppSetState(diagnostics_idle);
}

void EmbeddedTests::printStatistics() const {
    std::vector<std::string> lines{"EMBEDDED NETWORK STATISTICS:", "",
                                   "EXECUTION TIME(Hrs): " + std::to_string(hours_), ""};
    for (const Test& test : tests_) {
        const std::vector<std::string> more = test.job->statistics();
        lines.insert(lines.end(), more.begin(), more.end());
        lines.emplace_back();
    }
    printLines(lines);
}

} // namespace vireo
