// Serves the toy agent on a UDP socket of the loopback interface, for real SNMP clients:
//
//     snmp_toy [--notify PORT] [--record FOLDER]
//
// Notifications go to PORT on 127.0.0.1 (default 162). With --record every datagram that comes is kept in a file: that is
// how the corpus of the fuzz target is made.
//
// Prints its port, and ends when its standard input does.

#include "kits/snmp/notification.h"
#include "kits/snmp/oid.h"
#include "tests/snmp_toy/secure_agent.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <thread>

using namespace snmp;

namespace {

// The agent's form of an address: its length, the family, the port and the address.
constexpr size_t port_offset = 2, ipv4_offset = 4, ipv4_size = 4;

void toAgent(const sockaddr_in& host, uint8_t* address) {
    memset(address, 0, longest_address);
    address[0] = 16;
    address[1] = AF_INET;
    memcpy(address + port_offset, &host.sin_port, sizeof host.sin_port);
    memcpy(address + ipv4_offset, &host.sin_addr, sizeof host.sin_addr);
}

sockaddr_in toHost(const uint8_t* address) {
    sockaddr_in host{.sin_family = AF_INET};
    memcpy(&host.sin_port, address + port_offset, sizeof host.sin_port);
    memcpy(&host.sin_addr, address + ipv4_offset, sizeof host.sin_addr);
    return host;
}

int openSocket() {
    int file = socket(AF_INET, SOCK_DGRAM, 0);
    sockaddr_in any{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (bind(file, reinterpret_cast<sockaddr*>(&any), sizeof any) == 0) return file;
    perror("snmp_toy");
    exit(1);
}

sockaddr_in ownAddress(int file) {
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(file, reinterpret_cast<sockaddr*>(&own), &size);
    return own;
}

const char* record_folder = nullptr;

void record(const uint8_t* packet, ssize_t length) {
    static std::atomic<int> count = 0;
    std::ofstream file(std::string(record_folder) + "/" + std::to_string(count++), std::ios::binary);
    file.write(reinterpret_cast<const char*>(packet), length);
}

void serve(toy::Agent& toy, int file, uint32_t code) {
    uint8_t packet[largest_message], source[longest_address], local[longest_address];
    for (;;) {
        sockaddr_in sender{};
        socklen_t size = sizeof sender;
        ssize_t length = recvfrom(file, packet, sizeof packet, 0, reinterpret_cast<sockaddr*>(&sender), &size);
        if (length < 0) continue;
        if (record_folder) record(packet, length);
        toAgent(sender, source);
        toAgent(ownAddress(file), local);
        uint32_t transport = code;
        toy.engine.snmpdPktProcess(static_cast<int>(length), packet, source, local, &transport);
    }
}

// What the object `send_notification` is set to.
enum Notification { v1_trap = 1, v2_trap = 2, v2_inform = 3, v3_trap = 4, v3_inform = 5 };

class Sender {
public:
    Sender(toy::SecureAgent& toy, uint16_t port) : toy_(toy) {
        toAgent({.sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}},
                receiver_);
        const uint8_t target[] = {127, 0, 0, 1, static_cast<uint8_t>(port >> 8), static_cast<uint8_t>(port)};
        toy.addTarget(target, "des", auth_priv);
        toy.addTarget(target, "aes", auth_priv);
    }

    void send(Packet* packet) {
        static const uint32_t enterprise[] = {1, 3, 6, 1, 4, 1, 32473},
                              object[] = {1, 3, 6, 1, 4, 1, 32473, 1, 0},
                              up_time[] = {1, 3, 6, 1, 2, 1, 1, 3, 0},
                              trap[] = {1, 3, 6, 1, 4, 1, 32473, 0, 42},
                              trap_oid[] = {1, 3, 6, 1, 6, 3, 1, 1, 4, 1, 0};
        const uint8_t community[] = {'t', 'r', 'a', 'p'};
        int32_t kind = packet->bindings[0].value.integer;
        uint32_t now = static_cast<uint32_t>(toy_.millisecondsSinceStart() / 10);
        BindingList list(toy_.engine);
        if (kind != v1_trap) {
            list.add(up_time, now, tag_timeticks);
            list.addObjectId(trap_oid, trap);
        }
        list.add(object, kind);
        if (kind >= v3_trap) {
            toy_.version3.snmpd_notify(kind == v3_trap ? "trap" : "inform", "toy", list, complete, nullptr);
            return;
        }
        uint8_t message[1500];
        int length = kind == v1_trap
                         ? snmpd_build_trap_v1(message, sizeof message, community, enterprise,
                                               htonl(INADDR_LOOPBACK), trap_enterprise_specific, 42, now, list)
                         : snmpd_build_v2(message, sizeof message, community,
                                          kind == v2_trap ? pdu_trap : pdu_inform, 7, list);
        uint32_t transport = notify_ipv4;
        uint8_t local[longest_address] = {};
        toy_.snmpIoWrite(&transport, message, length, receiver_, local);
    }

private:
    static void complete(Packet* packet, Bytes address, Oid) {
        uint8_t message[largest_message], receiver[longest_address] = {}, local[longest_address] = {};
        int length = packet->engine->snmpd_encode(packet, message, sizeof message);
        std::copy_n(address.data() + ipv4_size, 2, receiver + port_offset);
        std::copy_n(address.data(), ipv4_size, receiver + ipv4_offset);
        uint32_t transport = notify_ipv4;
        if (length > 0) packet->engine->hooks.snmpIoWrite(&transport, message, length, receiver, local);
    }

    toy::SecureAgent& toy_;
    uint8_t receiver_[longest_address];
};

} // namespace

int main(int count, char** arguments) {
    int port = 162;
    for (int i = 1; i + 1 < count; i += 2) {
        if (strcmp(arguments[i], "--notify") == 0) port = atoi(arguments[i + 1]);
        if (strcmp(arguments[i], "--record") == 0) record_folder = arguments[i + 1];
    }

    toy::SecureAgent toy;
    int requests = openSocket(), notifications = openSocket();
    toy.write = [=](uint32_t* transport, const uint8_t* data, int length, const uint8_t* destination) {
        sockaddr_in receiver = toHost(destination);
        return static_cast<int>(sendto(*transport == notify_ipv4 ? notifications : requests, data,
                                       static_cast<size_t>(length), 0, reinterpret_cast<sockaddr*>(&receiver),
                                       sizeof receiver));
    };
    Sender sender(toy, static_cast<uint16_t>(port));
    toy.notify = [&](Packet* packet) { sender.send(packet); };

    for (int worker = 0; worker < 4; worker++)
        std::thread(serve, std::ref(toy), requests, udp_ipv4).detach();
    std::thread(serve, std::ref(toy), notifications, notify_ipv4).detach();
    std::thread([&toy] {
        for (;;) {
            sleep(1);
            toy.version3.secondPassed();
        }
    }).detach();
    printf("%d\n", ntohs(ownAddress(requests).sin_port));
    fflush(stdout);
    while (getchar() != EOF) {
    }
    _exit(0);
}
