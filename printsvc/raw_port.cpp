#include "printsvc/raw_port.h"

#include "datastore/log.h"
#include "datastore/nm.h"
#include "net/ipconfig/capabilities.h"
#include "net/ipconfig/device_facts.h"
#include "net/ipconfig/keys.h"
#include "net/ipconfig/manager.h"
#include "net/ipv6_keys.h"
#include "platform/task.h"
#include "policy/services.h"
#include "printsvc/print_port.h"
#include "printsvc/print_statistics.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

namespace vireo {

namespace {

constexpr int extra_ports = 2;
constexpr uint32_t service_id = 0x800;
constexpr Key key_ipv6_acknowledgement = 0x08501009;
constexpr uint32_t ipv6_service_id = 0x100;
constexpr Key key_waits_for_paper = 0x080B0009, key_waits_for_person = 0x080B0011;
constexpr char local_reset[] = "local application reset", error_of_printer[] = "peripheral error";
constexpr LogCode report_no_changes = 0x51020100;

constexpr Key followed[] = {key_raw_port_enabled,         key_raw_port_exit,    loamKeyTcpConfigTCPIPState,
                            loamKeyTcpConfigTCPIPv6State, key_raw_port_reset,   key_link_state,
                            key_waits_for_paper,          key_waits_for_person, key_extra_port,
                            key_extra_port_count,         key_idle_timeout};

int validateExtraPort(Key, const void* value) {
    uint32_t port;
    std::memcpy(&port, value, sizeof port);
    if (port == 0 || (port >= 3000 && port <= 9000) || port == 9600) return 0;
    errno = error_dm_value;
    return -1;
}

template<uint32_t least, uint32_t most>
int validateRange(Key, const void* value) {
    uint32_t word;
    std::memcpy(&word, value, sizeof word);
    if (word >= least && word <= most) return 0;
    errno = error_dm_value;
    return -1;
}

bool contains(const std::vector<int>& ports, int port) {
    return std::find(ports.begin(), ports.end(), port) != ports.end();
}

PmService policyService(int port) {
    PmService service;
    pmSetSimpleService(&service, "P9100", pm_server, uint32_t(port), uint32_t(port), pm_tcp, pm_of_device,
                       pm_print_service);
    return service;
}

class RawPortService {
public:
    void run();

private:
    bool mayPrint() const {
        return (dmGetUint32D(loamKeyTcpConfigTCPIPState, 0) == 1 ||
                dmGetUint32D(loamKeyTcpConfigTCPIPv6State, 0) != 0) &&
               dmGetUint32D(key_raw_port_enabled, 1) != 0 && dmGetUint32D(key_link_state, 0) == link_ready;
    }
    void openPorts();
    void closePorts(const char* reason);
    void openPort(int number);
    void followExtraPorts();
    void registerExtraPorts(const std::vector<int>& wanted);
    void onChange(const Notification& change);
    void wait();
    void forgetClosedPorts();
    void followConditions();

    int changes_ = -1;
    bool is_open_ = false, ends_ = false;
    PrintPortConditions conditions_;
    std::vector<std::unique_ptr<PrintPort>> ports_;
    std::vector<int> registered_; // the user's own ports that firewall rules can name
};

void RawPortService::openPorts() {
    is_open_ = true;
    for (int printer_port = 0; printer_port < tcpGetPorts(); ++printer_port)
        openPort(first_print_port + printer_port);
    followExtraPorts();
    followConditions();
}

void RawPortService::openPort(int number) {
    auto port = std::make_unique<PrintPort>(number, conditions_);
    if (port->open()) ports_.push_back(std::move(port));
}

void RawPortService::closePorts(const char* reason) {
    is_open_ = false;
    for (const auto& port : ports_)
        port->close(reason);
}

void RawPortService::registerExtraPorts(const std::vector<int>& wanted) {
    for (const int port : registered_) {
        const PmService service = policyService(port);
        if (!contains(wanted, port)) pmUnregisterService(&service);
    }
    for (const int port : wanted) {
        PmService service = policyService(port);
        if (!contains(registered_, port)) pmRegisterService(&service);
    }
    registered_ = wanted;
}

// Opens and closes the user's own ports as the settings say; the others go on undisturbed.
void RawPortService::followExtraPorts() {
    const uint32_t count = dmGetUint32D(key_extra_port_count, 0);
    std::vector<int> wanted;
    for (int i = 0; i < extra_ports && static_cast<uint32_t>(i) < count; ++i) {
        const auto port = static_cast<int>(dmGetUint32D(key_extra_port, 0, i));
        if (port != 0 && !contains(wanted, port)) wanted.push_back(port);
    }
    registerExtraPorts(wanted);
    for (const auto& port : ports_) {
        if (port->isExtra() && !contains(wanted, port->tcpPort())) port->close(local_reset);
    }
    for (const int number : wanted)
        if (std::none_of(ports_.begin(), ports_.end(),
                         [&](const auto& port) { return port->isOpen() && port->tcpPort() == number; }))
            openPort(number);
}

void RawPortService::followConditions() {
    const bool waits = dmGetUint32D(key_waits_for_paper, 0) || dmGetUint32D(key_waits_for_person, 0);
    if (conditions_.timers_stand && !waits)
        for (const auto& port : ports_)
            port->restartTimer();
    conditions_.timers_stand = waits;
}

void RawPortService::onChange(const Notification& change) {
    switch (change.key) {
    case loamKeyTcpConfigTCPIPState:
        if (change.value == 0 && !mayPrint()) closePorts(local_reset); // before the address goes
        dmSetUint32(key_app_acknowledgement, service_id | (change.value == 1));
        break;
    case loamKeyTcpConfigTCPIPv6State:
        dmSetUint32(key_ipv6_acknowledgement, ipv6_service_id | (change.value == 1));
        break;
    case key_raw_port_enabled:
        if (change.value == 0) dmSetString(reason_of_abort, local_reset);
        break;
    case key_raw_port_exit:
        ends_ = change.value == 1;
        if (ends_) dmSetString(reason_of_abort, local_reset);
        break;
    case key_raw_port_reset:
        if (change.value != 1) break;
        for (const auto& port : ports_)
            if (port->busy()) port->abort(local_reset);
        dmSetUint32(key_raw_port_reset, 0);
        break;
    case key_waits_for_paper:
    case key_waits_for_person:
        followConditions();
        break;
    case key_extra_port:
    case key_extra_port_count:
        if (is_open_) followExtraPorts();
        break;
    default:
        break;
    }
}

void RawPortService::wait() {
    fd_set read, write;
    FD_SET(changes_, &read);
    uint64_t next = 0;
    for (const auto& port : ports_) {
        port->addTo(&read, &write);
        const uint64_t deadline = port->deadline();
        if (deadline && (next == 0 || deadline < next)) next = deadline;
    }
    const auto rate = static_cast<uint64_t>(sysClkRateGet());
    const uint64_t now = tick64Get(), left = next > now ? next - now : 0;
    const timeval time{static_cast<int64_t>(left / rate),
                       static_cast<int32_t>(left % rate * (1'000'000 / rate))};
    if (select(select_size, &read, &write, nullptr, next ? &time : nullptr) < 0) {
        taskDelay(sysClkRateGet());
        return;
    }
    for (const auto& port : ports_)
        port->serve(read, write);
    if (!FD_ISSET(changes_, &read)) return;
    for (Notification change; nmRead(changes_, &change);)
        onChange(change);
}

// Those that have finished what they had, too. Says whether anybody prints.
void RawPortService::forgetClosedPorts() {
    std::erase_if(ports_, [](const auto& port) { return !port->isOpen() && port->idle(); });
    const bool busy = std::any_of(ports_.begin(), ports_.end(), [](const auto& port) { return port->busy(); });
    if (busy != (dmGetUint32D(key_raw_port_busy, 0) != 0)) dmSetUint32(key_raw_port_busy, busy);
}

void RawPortService::run() {
    changes_ = open(nm_device, open_read_only);
    if (changes_ < 0) {
        logError(report_no_changes, "raw port printing cannot follow the settings, and stays off");
        return;
    }
    for (Key key : followed)
        nmAddFilter(changes_, key);
    dmSetUint32(key_app_registration, service_id | app_register);
    while (true) {
        const bool prints = mayPrint() && !ends_;
        if (prints && !is_open_) openPorts();
        if (!prints && is_open_)
            closePorts(dmGetUint32D(key_link_state, 0) == link_ready ? local_reset : error_of_printer);
        forgetClosedPorts();
        if (ends_ && ports_.empty()) break;
        wait();
    }
    dmSetUint32(key_app_registration, service_id | app_unregister);
    close(changes_);
}

void p9100Main() {
    static RawPortService service;
    service.run();
}

} // namespace

int vireo_p9100init() {
    static uint32_t module = 0;
    qvLogModuleRegister(&module, "PORT9100 ASSET");
    dmKeepUint32(key_raw_port_state, isPrintCapable() ? 1 : 2);
    dmKeepUint32(key_raw_port_enabled, 1, validateRange<0, 1>);
    dmKeepUint32(key_raw_port_busy, 0);
    dmKeepUint32(key_raw_port_reset, 0, validateRange<0, 1>);
    dmKeepUint32(key_raw_port_exit, 0, validateRange<0, 1>);
    dmKeepUint32(key_extra_port_count, 0, validateRange<0, extra_ports>);
    dmKeepUint32(key_extra_port, 0, validateExtraPort, extra_ports);
    dmKeepUint32(key_extra_port_printer, 1, validateRange<1, 1>, extra_ports);
    return dmKeepUint32(key_interlock, 1, validateRange<0, 3>, std::max(tcpGetPorts(), 1)) < 0 ? -1 : 0;
}

int vireo_p9100actv() {
    PmService service = policyService(first_print_port);
    pmRegisterService(&service);
    return taskSpawn("loamp9100", 70, 0, 0x10000, p9100Main) == -1 ? -1 : 0;
}

} // namespace vireo
