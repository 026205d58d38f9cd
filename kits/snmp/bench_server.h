/*
 * Runs an agent in a child process, connects a UDP socket to it over loopback and times its
 * answers. A derived server's constructor starts the process and sets the port, and its destructor
 * ends what it began. The benchmarks encode their requests with a toy agent in their own process,
 * wait in ready() until the server answers, and only then enter the timed loop, where ask() does
 * the sending and receiving.
 */
#pragma once

// Agents as processes of their own, and what managers ask them: for benchmarks that put one beside the other.

#include "kits/snmp/test_client.h"

#include <benchmark/benchmark.h>

#include <arpa/inet.h>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace snmp::test {

using Datagram = std::vector<uint8_t>;

class Server {
public:
    static constexpr const char* community = "public"; // another one's may differ
    virtual ~Server() {
        // A derived destructor may have called this already; the second call then finds no process
        // and returns.
        stop();
        close(socket_);
    }

    // Sends the requests all at once and returns the last reply; empty when one is missing.
    Datagram ask(const Datagram& request, int times = 1) {
        Datagram reply(largest_message);
        for (int i = 0; i < times; i++)
            ::send(socket_, request.data(), request.size(), 0);
        // The first receive that fails ends the loop, so one lost reply costs one timeout and not
        // one for each request still open.
        ssize_t length = 0;
        for (int i = 0; i < times && length >= 0; i++)
            length = recv(socket_, reply.data(), reply.size(), 0);
        reply.resize(length < 0 ? 0 : static_cast<size_t>(length));
        return reply;
    }

protected:
    // Waits for the child after the signal, so that no zombie stays behind and its files are no
    // longer in use. The check in front matters: kill() with 0 or -1 would signal a whole group or
    // every process it may reach.
    void stop() {
        if (process_ <= 0) return;
        kill(process_, SIGTERM);
        waitpid(process_, nullptr, 0);
        process_ = -1;
    }
    // The first word must be a path, since posix_spawn does not search PATH. A negative input
    // leaves standard input inherited, a negative output sends standard output to /dev/null. The
    // words are taken by value because the argument list needs writable strings that live until
    // the spawn returns.
    void start(std::vector<std::string> words, int input, int output) {
        std::vector<char*> arguments;
        for (std::string& word : words)
            arguments.push_back(word.data());
        arguments.push_back(nullptr);
        posix_spawn_file_actions_t files;
        posix_spawn_file_actions_init(&files);
        if (input >= 0) posix_spawn_file_actions_adddup2(&files, input, STDIN_FILENO);
        if (output >= 0) posix_spawn_file_actions_adddup2(&files, output, STDOUT_FILENO);
        if (output < 0) posix_spawn_file_actions_addopen(&files, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
        posix_spawn_file_actions_addopen(&files, STDERR_FILENO, "/dev/null", O_WRONLY, 0);
        if (posix_spawn(&process_, arguments[0], &files, nullptr, arguments.data(), environ) != 0)
            process_ = -1;
        posix_spawn_file_actions_destroy(&files);
    }
    // Connecting a UDP socket sends nothing. It fixes the peer, so that send() needs no address,
    // datagrams from elsewhere are dropped, and a refused port comes back as an error instead of a
    // silent wait.
    void connectTo(uint16_t port) {
        sockaddr_in address{
            .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
        timeval patience{.tv_sec = 1};
        setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address);
    }
    // Binding to port 0 lets the kernel choose a free port, which getsockname() then reads back.
    // The probe is closed so that the server can bind the same number.
    static uint16_t freePort() {
        int probe = socket(AF_INET, SOCK_DGRAM, 0);
        sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
        socklen_t size = sizeof address;
        bind(probe, reinterpret_cast<sockaddr*>(&address), size);
        getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size);
        close(probe);
        return ntohs(address.sin_port);
    }

private:
    int socket_ = socket(AF_INET, SOCK_DGRAM, 0);
    pid_t process_ = -1;
};

class ToyServer : public Server {
public:
    ToyServer() {
        int input[2], output[2]; // it ends when its input does
        if (pipe(input) != 0 || pipe(output) != 0) return;
        start({std::filesystem::read_symlink("/proc/self/exe").replace_filename("snmp_toy")}, input[0],
              output[1]);
        // The parent drops its copies of the child's ends. If it kept the writing end of the
        // output, the read below would wait forever on a child that died without printing its
        // port.
        close(input[0]);
        close(output[1]);
        char port[16] = {};
        // Blocks until the child has printed its port as text. One byte less than the buffer is
        // read, so a zero always ends the string for atoi().
        if (read(output[0], port, sizeof port - 1) > 0) connectTo(static_cast<uint16_t>(atoi(port)));
        close(output[0]);
        input_ = input[1];
    }
    ~ToyServer() override { close(input_); }

private:
    int input_ = -1;
};

class SnmpdServer : public Server {
public:
    SnmpdServer() {
        uint16_t port = freePort();
        std::filesystem::create_directories(folder_);
        std::ofstream(folder_ / "snmpd.conf")
            << "rocommunity public\nagentAddress udp:127.0.0.1:" << port << "\n";
        // The child inherits the environment, so both variables must be set before start().
        setenv("SNMP_PERSISTENT_DIR", folder_.c_str(), 1);
        setenv("SNMPCONFPATH", folder_.c_str(), 1);
        if (!std::filesystem::exists(program)) return;
        // With -f the daemon stays in the foreground and keeps the process number that stop()
        // signals. With -C it reads no configuration but the file named here.
        start({program, "-f", "-Ln", "-C", "-c", folder_ / "snmpd.conf", "-I", "-smux"}, -1, -1);
        connectTo(port);
    }
    ~SnmpdServer() override {
        stop(); // it writes into the folder until its end
        std::filesystem::remove_all(folder_);
    }

private:
    static constexpr const char* program = "/usr/sbin/snmpd";
    std::filesystem::path folder_ =
        std::filesystem::temp_directory_path() / ("snmp-bench-" + std::to_string(getpid()));
};

// Makes up to 50 attempts, 0.1 seconds apart: about 5 seconds when the port refuses at once, about
// 55 when each attempt runs into the one-second timeout.
inline bool ready(Server& server, const Datagram& request) {
    for (int attempt = 0; attempt < 50; attempt++) {
        if (!server.ask(request).empty()) return true;
        usleep(100000); // a refused port answers at once
    }
    return false;
}

template<class Kind>
void SnmpUdpGet(benchmark::State& state) {
    constexpr int at_once = 32;
    toy::Agent toy;
    Datagram asked = request(toy, version_2c, pdu_get, Kind::community, {{"1.3.6.1.2.1.1.1.0"}});
    Kind server;
    if (!ready(server, asked)) return state.SkipWithError("does not answer");
    for (auto _ : state)
        if (server.ask(asked, at_once).empty()) return state.SkipWithError("lost a request");
    // Each iteration counts as 32 items, so the rate is in requests and not in batches.
    state.SetItemsProcessed(state.iterations() * at_once);
}
// One GETNEXT after the other, 700 times, from the beginning of the tree.
template<class Kind>
void SnmpUdpWalk700(benchmark::State& state) {
    toy::Agent toy;
    Kind server;
    const Datagram first = request(toy, version_2c, pdu_get_next, Kind::community, {{"1.3.6.1"}});
    if (!ready(server, first)) return state.SkipWithError("does not answer");
    for (auto _ : state) {
        Datagram request = first;
        for (int variable = 0; variable < 700; variable++) {
            Datagram reply = server.ask(request);
            // Unwraps version, community, the three numbers of the PDU and then the first binding.
            // Nothing is checked on the way, because a failed reader hands its failure on to those
            // opened from it; even an empty reply ends at the one check below.
            Reader message = Reader(reply).open(tag_sequence);
            message.integer();
            message.element(tag_octets);
            Reader pdu = message.open(pdu_response);
            for (int field = 0; field < 3; field++)
                pdu.integer();
            Reader binding = pdu.open(tag_sequence).open(tag_sequence);
            uint32_t name[longest_oid];
            size_t count = binding.oid(name);
            if (binding.failed() || binding.nextTag() == tag_end_of_mib_view)
                return state.SkipWithError("has fewer than 700 variables");
            // The name just received is what the next request asks after, so the steps cannot
            // overlap and the benchmark measures round trips.
            Packet next;
            Binding asked;
            asked.name = {name, count};
            next.engine = &toy.engine;
            next.version = version_2c;
            next.type = pdu_get_next;
            next.community = {reinterpret_cast<const uint8_t*>(Kind::community), strlen(Kind::community)};
            next.bindings = &asked;
            next.binding_count = 1;
            // Grown to full size to give the encoder room, then cut to the length it returns.
            request.resize(largest_message);
            request.resize(
                static_cast<size_t>(toy.engine.snmpd_encode(&next, request.data(), largest_message)));
        }
    }
    state.SetItemsProcessed(state.iterations() * 700);
}
} // namespace snmp::test
