#include "proxy/data_manager.h"

#include "datastore/log/log.h"
#include "datastore/setting_facts.h"
#include "net/stack/interface.h"
#include "platform/errors.h"
#include "platform/task.h"
#include "proxy/options.h"
#include "settings/addresses.h"
#include "settings/ipv6.h"
#include "settings/netware.h"
#include "settings/printer.h"
#include "settings/proxy.h"
#include "settings/system.h"

#include <algorithm>
#include <utility>

namespace vireo {

namespace {

constexpr LogCode log_transport = 0x34010001, log_counter = 0x34010002;
constexpr uint32_t device_version = 0x500;
constexpr uint8_t all_ipv4 = xip_tcp | xip_udp, all_ipv6 = xip_tcp6 | xip_udp6,
                  everything = all_ipv4 | all_ipv6 | xip_ipx | xip_other_tcp;
constexpr int until_ipv4_is_offered = 5 * 100;

// In the order in which the printer hears of them
constexpr struct {
    uint32_t code;
    uint8_t bit;
} offers[] = {{6, xip_tcp}, {17, xip_udp}, {1000, xip_ipx}, {4106, xip_tcp6}, {4117, xip_udp6}};

constexpr SettingFacts settings[] = {
    {.key = key_proxy_test},
    {.key = key_proxy_active},
    {.key = key_proxy_answer},
    {.key = cKeyXip2PeriphVersion},
    {.key = cKeyXip2DeviceVersion, .initial = device_version},
    {.key = key_ports_of_others, .size = sizeof(PortsOfOthers)},
};

} // namespace

std::string loopbackHost(bool is_ipv6) {
    return is_ipv6 ? std::string(15, '\0') + '\1' : std::string("\x7F\0\0\1", 4);
}

int xip2TaskStart() {
    constexpr int priority = 70, stack = 0x10000;
    if (keepSettings(settings) != 0) return -1;
    return taskSpawn("tXip2Task", priority, 0, stack, [] { (new Xip2DataManager)->ServiceLoop(); }) == -1 ? -1
                                                                                                          : 0;
}

Xip2DataManager::Xip2DataManager()
    : waiter_{key_link_state,
              loamKeyTcpConfigTCPIPState,
              loamKeyTcpConfigTCPIPv6State,
              key_ipv6_addresses,
              key_ipx_state,
              key_shutdown_applications,
              key_proxy_answer} {}

// ------------------------------------------------------------------------------------------------------ the loop

void Xip2DataManager::ServiceLoop() {
    followLink();
    for (;;) {
        for (const auto& [id, endpoint] : endpoints_)
            endpoint->addTo(waiter_);
        if (control_) control_->addTo(waiter_); // last: it sends what the others had to say
        if (ipv4_up_at_) waiter_.until(ipv4_up_at_);
        waiter_.wait();
        for (const auto& [id, endpoint] : endpoints_)
            if (!endpoint->isOver()) endpoint->serve(waiter_);
        if (control_) control_->serve(waiter_); // last: it may add an endpoint, or end one
        sweep();
        if (hasCome(ipv4_up_at_)) {
            ipv4_up_at_ = 0;
            setTransports(all_ipv4, true);
        }
        for (Notification change; waiter_.next(&change);)
            onChange(change);
        sendNewStates();
    }
}

void Xip2DataManager::sweep() {
    std::erase_if(endpoints_, [](const auto& each) { return each.second->isOver(); });
    if (control_ && control_->isOver()) closeControl();
}

Xip2Endpoint* Xip2DataManager::find(uint32_t id) const {
    if (control_ && control_->id() == id) return control_.get();
    const auto found = endpoints_.find(id);
    return found == endpoints_.end() || found->second->isOver() ? nullptr : found->second.get();
}

void Xip2DataManager::add(std::unique_ptr<Xip2Endpoint> endpoint) {
    const uint32_t id = endpoint->id();
    endpoints_[id] = std::move(endpoint);
}

void Xip2DataManager::send(const XipMessage& message) {
    if (control_) control_->send(message);
}

void Xip2DataManager::onChange(const Notification& change) {
    switch (change.key) {
    case key_link_state:
        return followLink();
    case loamKeyTcpConfigTCPIPState:
        return followIpv4();
    case loamKeyTcpConfigTCPIPv6State:
        return followIpv6();
    case key_ipv6_addresses:
        if (!(offered_ & all_ipv6)) return;
        ipv6_changed_ = true;
        return newState();
    case key_ipx_state:
        return followIpx();
    case key_shutdown_applications:
        shutDown();
    case key_proxy_answer:
        return sendAnswers();
    default:
        return;
    }
}

// ------------------------------------------------------------------------------------------------- the printer

void Xip2DataManager::followLink() {
    const bool ready = key_link_state.get() == link_ready;
    if (ready == (control_ != nullptr)) return;
    ready ? openControl() : closeControl();
}

void Xip2DataManager::openControl() {
    auto control = std::make_unique<Xip2CommandEndpoint>(*this, *xipTransport(17), nextNumber());
    if (control->openControl() != 0) return; // this printer has no proxy channels
    control_ = std::move(control);
    level_ = dmGetUint32D(key_backplane_type, 0) == backplane_usb ? 1 : dmGetUint32D(key_protocol_level, 0);
    active_ = xip_other_tcp;
    offered_ = 0;
    std::fill(std::begin(unanswered_), std::end(unanswered_), 0);
    newState();
    followIpv4();
    followIpv6();
    followIpx();
}

void Xip2DataManager::closeControl() {
    endpoints_.clear();
    control_.reset();
    new_states_.clear();
    active_ = offered_ = 0;
    ipv4_up_at_ = 0;
}

bool Xip2DataManager::hasOldPrinter() const {
    constexpr uint32_t old_level = 0x103;
    return level_ == old_level;
}

// ------------------------------------------------------------------------------------------- which transports there are

// A little later than the address is there: others that use it come first.
void Xip2DataManager::followIpv4() {
    const bool up = loamKeyTcpConfigTCPIPState.get(), known = ipv4_up_at_ || offered_ & xip_tcp;
    if (!control_ || up == known) return;
    ipv4_up_at_ = up ? tick64Get() + until_ipv4_is_offered : 0;
    if (!up && offered_ & xip_tcp) setTransports(all_ipv4, false);
}

void Xip2DataManager::followIpv6() {
    const bool up = dmGetUint32D(loamKeyTcpConfigTCPIPv6State, 0);
    if (control_ && up != bool(offered_ & xip_tcp6)) setTransports(all_ipv6, up);
}

void Xip2DataManager::followIpx() {
    const bool up = dmGetUint32D(key_ipx_state, 0);
    if (control_ && up != bool(offered_ & xip_ipx)) setTransports(xip_ipx, up);
}

void Xip2DataManager::setTransports(uint8_t bits, bool up) {
    if (up) {
        offered_ |= bits;
    } else {
        terminateEndpoints(bits);
        active_ &= uint8_t(~bits);
        offered_ &= uint8_t(~bits);
        key_proxy_active.set(active_ != 0);
    }
    ipv6_changed_ = false;
    newState();
}

void Xip2DataManager::terminateEndpoints(uint8_t bits) {
    for (const auto& [id, endpoint] : endpoints_)
        if (endpoint->transport().bit & bits && !endpoint->awaitsClose()) endpoint->terminate();
    if (control_ && control_->transport().bit & bits) control_->terminate();
    sweep();
}

void Xip2DataManager::newState() {
    if (!control_) return;
    constexpr uint8_t filler = 0xFE;
    constexpr uint32_t filler_word = 0xFEFEFEFE, addresses_changed = 2;
    XipMessage message(xip_new_state_ind, filler_word, filler_word);
    message.setError(filler);
    message.buffer()[2] = message.buffer()[3] = filler;
    for (const uint32_t word : {uint32_t(XipMessage::largest), last_job_, uint32_t(std::size(offers))})
        message.append(word);
    for (size_t i = 0; i < std::size(offers); i++) {
        const bool offered = offered_ & offers[i].bit;
        message.append(offers[i].code);
        message.append(!offered ? 0u : offers[i].bit & all_ipv6 && ipv6_changed_ ? addresses_changed : 1u);
        if (!offered) unanswered_[i]++;
    }
    new_states_.push_back(message);
    sendNewStates();
}

// Not before the printer has closed what used a transport that is gone.
void Xip2DataManager::sendNewStates() {
    if (std::any_of(endpoints_.begin(), endpoints_.end(),
                    [](const auto& each) { return each.second->awaitsClose(); }))
        return;
    for (const XipMessage& message : std::exchange(new_states_, {}))
        send(message);
}

void Xip2DataManager::newStateAnswered(const XipMessage& message) {
    constexpr int version_at = 0x0C, count_at = 0x14, states_at = 0x18;
    cKeyXip2PeriphVersion.set(message.word(version_at));
    const size_t count = std::min<size_t>(message.word(count_at), std::size(offers));
    for (size_t i = 0; i < count; i++) {
        const uint32_t code = message.word(states_at + int(i) * 8),
                       state = message.word(states_at + 4 + int(i) * 8);
        if (std::none_of(std::begin(offers), std::end(offers),
                         [&](const auto& offer) { return offer.code == code; })) {
            logError(log_transport, "the printer answers for transport %u, which was not offered", code);
            continue;
        }
        if (state != 0) {
            if (offered_ & offers[i].bit && unanswered_[i] == 0) active_ |= offers[i].bit;
        } else if (unanswered_[i] > 0) {
            unanswered_[i]--;
        } else {
            logError(log_counter, "the printer has left transport %u once more than it was withdrawn", code);
        }
    }
    key_proxy_active.set(active_ != 0);
}

// ------------------------------------------------------------------------------------------------ addresses and ports

bool Xip2DataManager::isOwn(const XipAddress& address) const {
    if (address.isLoopback()) return true;
    if (!address.isIpv6()) {
        const uint32_t own = key_ip_address.get();
        return own && address.host() == std::string_view(reinterpret_cast<const char*>(&own), sizeof own);
    }
    for (const InterfaceRecord& interface : interfaceList())
        for (const Ipv6Address& own : ipv6Addresses(interface.name))
            if (address.host() ==
                std::string_view(reinterpret_cast<const char*>(own.address), sizeof own.address))
                return true;
    return false;
}

void Xip2DataManager::setOwnHost(XipAddress* address) const {
    if (!address->isIpv6()) {
        const uint32_t own = key_ip_address.get();
        return address->setHost({reinterpret_cast<const char*>(&own), sizeof own});
    }
    for (const InterfaceRecord& interface : interfaceList())
        for (const Ipv6Address& own : ipv6Addresses(interface.name))
            if (interface.type != interface_loopback)
                return address->setHost({reinterpret_cast<const char*>(own.address), sizeof own.address});
}

bool Xip2DataManager::isReserved(uint16_t port, uint32_t protocol) const {
    const PortsOfOthers ports = key_ports_of_others.get();
    return port && std::any_of(std::begin(ports.entries), std::end(ports.entries), [&](const auto& entry) {
               return entry.port == port && entry.protocols & protocol;
           });
}

bool Xip2DataManager::isClosed(uint16_t port) const {
    int length = 0;
    return port && dmGetLength(key_port_closed + port, &length) == 0;
}

bool Xip2DataManager::hasListener(uint16_t port) const {
    return std::any_of(endpoints_.begin(), endpoints_.end(), [port](const auto& each) {
        return each.second->state() & (state_listening | state_called) && each.second->port() == port;
    });
}

bool Xip2DataManager::publishPort(uint16_t port, uint16_t at_loopback, bool is_ipv6) {
    constexpr uint32_t ipv6_marker = 1u << 28;
    return dmKeepUint32(key_port_replaced + port, at_loopback | (is_ipv6 ? ipv6_marker : 0)) == 0;
}

void Xip2DataManager::forgetPort(uint16_t port) {
    dmDestroy(key_port_replaced + port);
}

// ------------------------------------------------------------------------------------------------------ questions

int Xip2DataManager::ask(XipMessage& question) {
    const int result = socketQuestion(question);
    if (result != reply_later) return result;
    return questions_.add(question, control_->id()) ? reply_later : xip_system_error;
}

// Questions about an endpoint's socket cannot wait: it may be gone later. `reply_later`: it is none of them.
int Xip2DataManager::socketQuestion(XipMessage& message) {
    constexpr int operation_at = 0x0C, status_at = 0x10, code_at = 0x14, length_at = 0x18, data_at = 0x1C;
    constexpr uint32_t get = 1, set = 2, option = 0x1B, own_name = 0x1C;
    const uint32_t operation = message.word(operation_at), code = message.word(code_at);
    const bool is_one =
        (code == option && (operation == get || operation == set)) || (code == own_name && operation == get);
    if (!is_one) return reply_later;
    const std::string question(message.text(data_at, message.word(length_at)));
    std::string answer;
    Xip2Endpoint* const endpoint = find(message.endpoint());
    const int error = !endpoint                   ? int(xip_no_endpoint)
                      : code == own_name          ? endpoint->ownName(answer)
                      : operation == get          ? getXipOption(endpoint->socketDescriptor(), question, answer)
                      : receiveBufferOf(question) ? endpoint->setReceiveBuffer(receiveBufferOf(question))
                                                  : setXipOption(endpoint->socketDescriptor(), question);
    message.setLength(data_at);
    message.setWord(status_at, xipWireError(error));
    message.setWord(length_at, uint32_t(answer.size()));
    message.append(answer);
    return error;
}

// Not to another printer than the one that asked.
void Xip2DataManager::sendAnswers() {
    uint32_t asked_by = 0;
    for (XipMessage answer; questions_.takeAnswer(&answer, &asked_by);)
        if (control_ && control_->id() == asked_by) send(answer);
}

// -------------------------------------------------------------------------------------------------------- the end

void Xip2DataManager::shutDown() {
    terminateEndpoints(everything);
    key_proxy_active.set(false);
    dmIncrement(key_applications_stopped, 1);
    for (;;)
        sleep(3600);
}

} // namespace vireo
