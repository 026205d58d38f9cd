#include "net/ipconfig/manager.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "net/ipconfig/address_search.h"
#include "net/ipconfig/addresses.h"
#include "net/ipconfig/configure_stack.h"
#include "net/ipconfig/device_facts.h"
#include "net/ipconfig/fallback.h"
#include "net/ipconfig/handshake.h"
#include "net/ipconfig/ip_stack.h"
#include "net/ipconfig/parameters.h"
#include "net/ipconfig/reconfigure.h"
#include "net/ipconfig/session_rules.h"
#include "platform/io.h"
#include "platform/symbols.h"
#include "platform/task.h"
#include "settings/addresses.h"
#include "settings/dhcp.h"
#include "settings/tcp_ip.h"

#include <utility>

namespace vireo {

namespace {

bool ipv4IsOn() {
    return dmGetUint32D(key_tcp_ip_state, 0) == 1;
}
bool canReachNetwork() {
    return ipv4IsOn() && dmGetUint32D(key_interface_state, 0) == interface_up;
}

Waiter* changes = nullptr;
bool first_start = true; // until a session has configured IPv4

// What the stack goes by, and how it hears of it.
constexpr struct {
    Key key;
    void (*tell)(uint32_t value);
} stack_settings[] = {
    {key_tcp_mss, [](uint32_t rule) { ipStack().setSegmentSizeRule(rule); }},
    {key_multiple_tcp_connections, [](uint32_t one) { ipStack().setManyPrintConnections(one == 0); }},
    {key_icmp_timestamps, [](uint32_t answer) { ipStack().answerTimeRequests(answer == 1); }},
    {key_enabled_stacks, [](uint32_t) { dmSetUint32(key_tcp_window, 32120); }},
};

class TcpManager final : LedManager {
public:
    void run();
    void show() const;

private:
    enum class State {
        waits,    // for a link, and for IPv4 to be switched on: nobody can be asked for an address
        changes,  // the address is being taken away: the search begins with the system manager's start command
        searches, // until one of the methods, or a person, commits an address
        has_address // until somebody commits another one or none, IPv4 is switched off, or the hardware address changes
    };
    void searchOrWait();
    void onEvent(const Notification& event);
    void onReplug();

    // Every change from or to an address is led by the system manager.
    void obeyStop(const SysMgrCommand& command) override;
    void obeyChange(const SysMgrCommand& command) override;
    void obeySession(TmSession session);
    void obeyStart(const SysMgrCommand& command) override;

    State state_ = State::waits;
    AddressSearch search_;
    Deadline replug_timer_;
    Handshake handshake_{
        {key_tcp_manager_command, key_app_registration, key_app_acknowledgement, loamKeyTcpConfigTCPIPState},
        *this};
} manager;

void TcpManager::run() {
    sysMgrRegisterConfigManager(key_tcp_manager_command, manager_ipv4, "tcpMgr");
    changes->follow({key_tcp_manager_command, key_interface_state, key_interface_toggled, key_dhcp_command,
                     key_default_ip_dhcp, key_lent_until, key_dhcp_state, loamKeyTMSessionStatus});
    for (const auto& setting : stack_settings) {
        changes->follow(setting.key);
        setting.tell(dmGetUint32D(setting.key, 0));
    }
    tcpDefaultIPStartSense();
    searchOrWait();
    dmSetUint32(key_interface_toggled, 0);

    while (true) {
        search_.addTo(*changes);
        replug_timer_.addTo(*changes);
        handshake_.addTo(*changes);
        changes->wait();
        for (Notification event; changes->next(&event);)
            onEvent(event);
        search_.onTime();
        if (replug_timer_.takeExpiry()) onReplug();
        handshake_.onTime();
    }
}

void TcpManager::searchOrWait() {
    state_ = canReachNetwork() ? State::searches : State::waits;
    if (state_ == State::searches) search_.begin();
}

void TcpManager::onEvent(const Notification& event) {
    if (handshake_.onEvent(event)) return;
    for (const auto& setting : stack_settings)
        if (setting.key == event.key) return setting.tell(event.value);
    switch (event.key) {
    case key_interface_state:
        if (state_ == State::waits) searchOrWait();
        break;
    case key_interface_toggled:
        if (event.value != 1) break;
        if (state_ != State::waits) return replug_timer_.setAfter(20'000);
        dmSetUint32(key_interface_toggled, 0);
        break;
    case key_dhcp_command:
        search_.obeyDhcpCommand(event.value);
        break;
    case key_default_ip_dhcp:
        search_.followAskingSwitch();
        break;
    case key_lent_until:
        search_.followLoan();
        break;
    case key_dhcp_state:
        search_.followLease();
        break;
    case loamKeyTMSessionStatus:
        if (event.value == 0) configureWaitingAddress();
        break;
    }
}

// The cable may lead to another network now. Whoever set his address by hand knows.
void TcpManager::onReplug() {
    if (sessionRestartingIpv4()) return replug_timer_.setAfter(1000); // perhaps with another method
    const uint32_t method = key_method.get();
    if (canReachNetwork() && (method == method_bootp || method == method_auto_ip || method == method_dhcp)) {
        search_.end();
        search_.begin();
    }
    dmSetUint32(key_interface_toggled, 0);
}

void TcpManager::show() const {
    search_.show();
    handshake_.show();
}

// ------------------------------------------------------------------------------ commands of the system manager

bool concernsIpv4(const SysMgrCommand& command) {
    return command.reason != reason_protocol || command.flags & protocol_ipv4;
}

void TcpManager::obeyStop(const SysMgrCommand& command) {
    if (!concernsIpv4(command) || !handshake_.servicesRun()) return;
    // A front end still has to send its user the answer.
    if (command.session && manualConfiged(tmGetConfigurator(tmConfiguratorId(command.session))))
        taskDelay(sysClkRateGet());
    handshake_.letServicesRun(false);
    if (!command.session) search_.end();
}

void TcpManager::obeyChange(const SysMgrCommand& command) {
    if (command.reason == reason_mac_address) {
        state_ = State::changes;
        search_.end();
        changeToAuto();
    } else if (command.reason == reason_protocol && concernsIpv4(command)) {
        state_ = State::changes;
        if (ipv4IsOn()) return;
        ifConfigSetIPv4Proto(false);
        search_.end();
        addressIsTheDevices() ? changeToAuto() : tcpConfigureStackIP(0, 0, 0, key_method.get());
    } else if (command.session && command.flags & session_ipv4) {
        obeySession(command.session);
    }
}

void TcpManager::obeySession(TmSession session) {
    const uint32_t change = SessionValues(session).word(key_reconfiguration_pending);
    stageUnchecked(session, key_reconfiguration_pending, change_none);
    if (change == change_none) return;
    state_ = State::changes;
    if (change == change_to_automatic) {
        search_.end();
        changeToAuto();
    } else {
        doReconfig(session);
        search_.end(session);
        if (SessionValues(session).word(key_ip_address) != 0) state_ = State::has_address;
    }
    first_start = false;
}

void TcpManager::obeyStart(const SysMgrCommand& command) {
    if (command.reason == reason_shutdown || !concernsIpv4(command) || handshake_.servicesRun()) return;
    if (ipv4IsOn()) ifConfigSetIPv4Proto(true);
    if (state_ == State::has_address && canReachNetwork()) return handshake_.letServicesRun(true);
    key_method_in_effect.set(method_none); // or the same address would not be configured again
    handshake_.answer();
    searchOrWait();
}

} // namespace

// --------------------------------------------------------------------------------------------------- interface

void tcpMgrShow() {
    if (!changes) {
        printf("TCP/IP has not started yet\n");
        return;
    }
    char method[16] = "";
    qvUtilTcpConfigBy(method, sizeof method);
    printf("address        %s, %s\n", dottedForm(storedAddress(key_ip_address)).c_str(), method);
    printf("in effect from method 0x%x; services %s\n", unsigned{key_method_in_effect.get()},
           loamKeyTcpConfigTCPIPState.get() ? "run" : "wait");
    manager.show();
}
static const ConsoleRoutine offer_show{"tcpMgrShow", tcpMgrShow};

int vireo_tcpMgrInit() {
    static uint32_t manager_module = 0, dhcp_module = 0, tftp_module = 0, rarp_module = 0;
    qvLogModuleRegister(&manager_module, "TCP Config Mgr", tcpMgrShow);
    qvLogModuleRegister(&dhcp_module, "DHCP Config Method");
    qvLogModuleRegister(&tftp_module, "TFTP Config Method");
    qvLogModuleRegister(&rarp_module, "RARP Config Method");
    const int result = TcpMgrParamInit();
    changes = new Waiter{key_app_acknowledgement, key_app_registration};
    tcpTransMgrReg(); // somebody may set an address before the task runs
    return result;
}

int vireo_tcpMgrActv() {
    return taskSpawn("loamTCPMGR", 70, 0, 8192, [] { manager.run(); }) < 0 ? -1 : 0;
}

bool isFirstStart() {
    return first_start;
}

} // namespace vireo
