#include "printsvc/raw_port.h"

#include "datastore/log.h"
#include "datastore/nm.h"
#include "net/ipconfig/device_facts.h"
#include "net/ipconfig/keys.h"
#include "net/ipconfig/manager.h"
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

constexpr int first_port = 9100, extra_ports = 2;
constexpr uint32_t service_id = 0x800;
constexpr Key key_ipv6_services = 0x08501002, key_ipv6_acknowledgement = 0x08501009;
constexpr uint32_t ipv6_service_id = 0x100;
constexpr Key key_waits_for_paper = 0x080B0009, key_waits_for_person = 0x080B0011;
constexpr char local_reset[] = "local application reset";
constexpr LogCode report_no_changes = 0x51020100;

constexpr Key followed[] = {key_raw_port_enabled, key_raw_port_exit,    loamKeyTcpConfigTCPIPState,
                            key_ipv6_services,    key_raw_port_reset,   key_link_state,
                            key_waits_for_paper,  key_waits_for_person, key_extra_port,
                            key_extra_port_count};

int validateExtraPort(Key, const void* value) {
    uint32_t port;
    std::memcpy(&port, value, sizeof port);
    if (port == 0 || (port >= 3000 && port <= 9000) || port == 9600) return 0;
    errno = error_dm_value;
    return -1;
}

template<uint32_t most>
int validateUpTo(Key, const void* value) {
    uint32_t word;
    std::memcpy(&word, value, sizeof word);
    if (word <= most) return 0;
    errno = error_dm_value;
    return -1;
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
        return (dmGetUint32D(loamKeyTcpConfigTCPIPState, 0) == 1 || dmGetUint32D(key_ipv6_services, 0) != 0) &&
               dmGetUint32D(key_raw_port_enabled, 1) != 0 && dmGetUint32D(key_link_state, 0) == link_ready;
    }
    void openPorts();
    void closePorts();
    void followExtraPorts();
    void registerExtraPorts(const std::vector<int>& wanted);
    void onChange(const Notification& change);
    void wait();
    void followConditions();

    int changes_ = -1;
    bool ends_ = false;
    PrintPortConditions conditions_;
    std::vector<std::unique_ptr<PrintPort>> ports_;
    std::vector<int> registered_; // the user's own ports that firewall rules can name
};

void RawPortService::openPorts() {
    for (int printer_port = 0; printer_port < tcpGetPorts(); ++printer_port) {
        ports_.push_back(std::make_unique<PrintPort>(first_port + printer_port, conditions_));
        if (!ports_.back()->open()) ports_.pop_back();
    }
    followExtraPorts();
    followConditions();
}

void RawPortService::closePorts() {
    ports_.clear();
    dmSetUint32(key_raw_port_busy, 0);
}

void RawPortService::registerExtraPorts(const std::vector<int>& wanted) {
    const auto has = [](const std::vector<int>& ports, int port) {
        return std::find(ports.begin(), ports.end(), port) != ports.end();
    };
    for (const int port : registered_) {
        const PmService service = policyService(port);
        if (!has(wanted, port)) pmUnregisterService(&service);
    }
    for (const int port : wanted) {
        PmService service = policyService(port);
        if (!has(registered_, port)) pmRegisterService(&service);
    }
    registered_ = wanted;
}

// Opens and closes the user's own ports as the settings say; the others go on undisturbed.
void RawPortService::followExtraPorts() {
    const uint32_t count = dmGetUint32D(key_extra_port_count, 0);
    std::vector<int> wanted;
    for (int i = 0; i < extra_ports && static_cast<uint32_t>(i) < count; ++i)
        if (const uint32_t port = dmGetUint32D(key_extra_port, 0, i)) wanted.push_back(static_cast<int>(port));
    registerExtraPorts(wanted);
    std::erase_if(ports_, [&](const auto& port) {
        return port->tcpPort() < first_port || port->tcpPort() >= first_port + tcpGetPorts()
                   ? std::find(wanted.begin(), wanted.end(), port->tcpPort()) == wanted.end()
                   : false;
    });
    for (int number : wanted) {
        if (std::any_of(ports_.begin(), ports_.end(),
                        [&](const auto& port) { return port->tcpPort() == number; }))
            continue;
        ports_.push_back(std::make_unique<PrintPort>(number, conditions_));
        if (!ports_.back()->open()) ports_.pop_back();
    }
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
        if (change.value == 0 && !mayPrint()) closePorts();
        dmSetUint32(key_app_acknowledgement, service_id | (change.value == 1));
        break;
    case key_ipv6_services:
        dmSetUint32(key_ipv6_acknowledgement, ipv6_service_id | (change.value == 1));
        break;
    case key_raw_port_exit:
        ends_ = change.value == 1;
        break;
    case key_raw_port_reset:
        if (change.value != 1) break;
        for (const auto& port : ports_)
            if (port->busy()) port->abort(local_reset);
        dmIncrement(count_reset, 1);
        dmSetUint32(key_raw_port_reset, 0);
        break;
    case key_waits_for_paper:
    case key_waits_for_person:
        followConditions();
        break;
    case key_extra_port:
    case key_extra_port_count:
        if (!ports_.empty()) followExtraPorts();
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
    bool busy = false;
    for (const auto& port : ports_) {
        port->serve(read, write);
        busy |= port->busy();
    }
    if (busy != (dmGetUint32D(key_raw_port_busy, 0) != 0)) dmSetUint32(key_raw_port_busy, busy);
    if (!FD_ISSET(changes_, &read)) return;
    for (Notification change; nmRead(changes_, &change);)
        onChange(change);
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
    while (!ends_) {
        if (mayPrint() == ports_.empty()) ports_.empty() ? openPorts() : closePorts();
        wait();
    }
    closePorts();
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
    dmKeepUint32(key_raw_port_enabled, 1, validateUpTo<1>);
    dmKeepUint32(key_raw_port_busy, 0);
    dmKeepUint32(key_raw_port_reset, 0, validateUpTo<1>);
    dmKeepUint32(key_raw_port_exit, 0, validateUpTo<1>);
    dmKeepUint32(key_extra_port_count, 0, validateUpTo<extra_ports>);
    dmKeepUint32(key_extra_port, 0, validateExtraPort, extra_ports);
    dmKeepUint32(key_extra_port_printer, 1, validateUpTo<1>, extra_ports);
    return dmKeepUint32(key_interlock, 1, validateUpTo<3>, std::max(tcpGetPorts(), 1)) < 0 ? -1 : 0;
}

int vireo_p9100actv() {
    PmService service = policyService(first_port);
    pmRegisterService(&service);
    return taskSpawn("loamp9100", 70, 0, 0x10000, p9100Main) == -1 ? -1 : 0;
}

} // namespace vireo
