// DHCP for a device whose address was set by hand: it asks servers for everything else, names and servers above
// all (DHCPINFORM), ever less often, until one answers.

#include "datastore/crypto.h"
#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "datastore/typed_access.h"
#include "datastore/waiter.h"
#include "net/ipconfig/datagram.h"
#include "net/ipconfig/device_facts.h"
#include "net/ipconfig/dhcp_method.h"
#include "net/ipconfig/parameters.h"
#include "net/ipconfig/server_reply.h"
#include "net/sockets/socket.h"
#include "platform/task.h"
#include "settings/addresses.h"
#include "settings/dhcp.h"

#include <algorithm>
#include <array>

namespace vireo {

namespace {

constexpr int wait_step = 15, longest_wait = 3600; // seconds
constexpr int receive_buffer = 8192, longest_message = 548;
constexpr LogCode report_no_start = 0x27030401;
constexpr std::array<uint8_t, 10> wanted = {54, 44, 6, 7, 12, 15, 22, 69, 18, 119};

class StatelessClient {
public:
    void run();

private:
    bool isWanted() const {
        return loamKeyTcpConfigTCPIPState.get() && key_method.get() == method_manual &&
               key_stateless_dhcp.get();
    }
    void followSettings();
    bool open();
    void close() {
        if (socket_ >= 0) vireo::close(socket_);
        socket_ = -1;
    }
    void ask();
    void hear();

    Waiter waiter_{loamKeyTcpConfigTCPIPState, key_stateless_dhcp};
    int socket_ = -1;
    DhcpMessage request_;
    int wait_ = 0; // seconds until it asks again
    uint64_t next_question_ = 0;
};

bool StatelessClient::open() {
    if (tcpGetMACAddr(request_.mac) != 0) return false;
    socket_ = socket(family_ipv4, socket_datagram, 0);
    if (socket_ < 0) return false;
    const sockaddr_in here = ipv4Address(any_ipv4, dhcp_client_port);
    setsockopt(socket_, socket_option::level, socket_option::receive_buffer, receive_buffer);
    setsockopt(socket_, socket_option::level, socket_option::reuse_port, 1);
    if (setsockopt(socket_, socket_option::level, socket_option::broadcast, 1) == 0 &&
        bind(socket_, reinterpret_cast<const sockaddr*>(&here), sizeof here) == 0)
        return true;
    close();
    return false;
}

void StatelessClient::followSettings() {
    const bool wants = isWanted();
    if (!wants) return close();
    if (socket_ >= 0) return;
    if (!open()) return logError(report_no_start, "failed to start stateless DHCPv4");
    wait_ = 0;
    ask();
}

void StatelessClient::ask() {
    if (request_.transaction == 0) randomBytes(&request_.transaction, sizeof request_.transaction);
    request_.client = storedAddress(key_ip_address);
    request_.seconds = static_cast<uint16_t>(std::min<uint64_t>(millisecondsNow() / 1000, 0xFFFF));
    DhcpWriter message;
    message.addNumber(dhcp_option::message_type, dhcp_inform, 1);
    message.add(dhcp_option::parameter_list, wanted);
    const std::vector<uint8_t> bytes = message.finish(request_, 300);
    const sockaddr_in everybody = ipv4Address(broadcast_ipv4, dhcp_server_port);
    const bool sent = sendto(socket_, bytes.data(), static_cast<int>(bytes.size()), 0,
                             reinterpret_cast<const sockaddr*>(&everybody), sizeof everybody) >= 0;
    if (sent && wait_ < longest_wait) wait_ += wait_step;
    next_question_ = tick64Get() + static_cast<uint64_t>(ticksIn(std::max(wait_, 1)));
}

void StatelessClient::hear() {
    uint8_t bytes[longest_message];
    const int length = recv(socket_, bytes, sizeof bytes, 0);
    if (length < 0) return;
    const auto answer = DhcpMessage::parse({bytes, static_cast<size_t>(length)});
    if (answer && answer->type() == dhcp_ack && answer->transaction == request_.transaction &&
        saveReply(*answer, ReplyKind::parameters_only))
        close();
}

void StatelessClient::run() {
    followSettings();
    while (true) {
        if (socket_ >= 0) {
            waiter_.toRead(socket_);
            waiter_.until(next_question_);
        }
        waiter_.wait();
        if (socket_ >= 0 && waiter_.canRead(socket_)) hear();
        bool has_changed = false;
        for (Notification change; waiter_.next(&change);)
            has_changed = true;
        if (has_changed) followSettings();
        if (socket_ >= 0 && tick64Get() >= next_question_) ask();
    }
}

} // namespace

int vireo_dhcpv4Init() {
    return taskSpawn("statelessv4", 70, 0, 32768, [] { StatelessClient().run(); }) < 0 ? -1 : 0;
}

} // namespace vireo
