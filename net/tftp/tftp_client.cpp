#include "net/tftp/tftp_client.h"

#include "datastore/waiter.h"
#include "net/ipx/socket.h"
#include "net/sockets/names.h"
#include "net/sockets/socket.h"
#include "net/tftp/tftp_packet.h"
#include "platform/bytes.h"
#include "platform/errors.h"
#include "platform/semaphore.h"
#include "platform/task.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <string>

namespace vireo {

struct TftpConnection {
    int family, socket = -1;
    std::string mode = "netascii";
    sockaddr_storage server; // its port is another one once it has answered
    bool has_answered = false;

    bool isText() const { return mode == "netascii"; }
};

int ztTftpTimeout = 15, ztTftpReXmit = 5;

namespace {

constexpr uint16_t tftp_port = 69;
constexpr size_t longest_file_name = 127;
constexpr int last_known_error = 7;
constexpr int patience_with_reader = 300; // seconds; who reads no more must not keep others waiting for ever

int orDefault(int seconds, int otherwise) {
    return seconds < 0 ? otherwise : seconds;
}

// Whether two socket addresses are of one host, or of one port. Both kinds of address have 16 bytes.
struct AddressPart {
    size_t at, size;
    bool isSame(const sockaddr_storage& one, const sockaddr_storage& other) const {
        return !std::memcmp(reinterpret_cast<const char*>(&one) + at,
                            reinterpret_cast<const char*>(&other) + at, size);
    }
};
struct AddressParts {
    AddressPart host, port;
};
constexpr AddressParts ipv4_parts{{offsetof(sockaddr_in, sin_addr), 4}, {offsetof(sockaddr_in, sin_port), 2}},
    ipx_parts{{offsetof(sockaddr_nw, snw_network), 10}, {offsetof(sockaddr_nw, snw_socket), 2}};
constexpr int address_size = sizeof(sockaddr_in);
static_assert(address_size == sizeof(sockaddr_nw));

// The next packet of the server within that time, whatever it says.
std::optional<TftpPacket> receive(TftpConnection& connection, std::vector<uint8_t>& bytes, uint64_t until) {
    Waiter waiter;
    while (tick64Get() < until && waiter.isReadable(connection.socket, until)) {
        bytes.resize(1024);
        sockaddr_storage from;
        int from_length = sizeof from;
        const int length = recvfrom(connection.socket, bytes.data(), static_cast<int>(bytes.size()), 0,
                                    reinterpret_cast<sockaddr*>(&from), &from_length);
        const AddressParts& parts = connection.family == family_ipx ? ipx_parts : ipv4_parts;
        const bool is_ours = parts.host.isSame(from, connection.server) &&
                             (!connection.has_answered || parts.port.isSame(from, connection.server));
        if (length < 0 || !is_ours) continue;
        const auto packet = readTftpPacket({bytes.data(), static_cast<size_t>(length)});
        if (!packet) continue;
        connection.server = from;
        connection.has_answered = true;
        return packet;
    }
    return {};
}

void post(const TftpConnection& connection, const std::vector<uint8_t>& packet) {
    sendto(connection.socket, packet.data(), static_cast<int>(packet.size()), 0,
           reinterpret_cast<const sockaddr*>(&connection.server), address_size);
}

// Sends a packet, again and again, until the server answers with that operation and number; its data is then in
// `bytes`, behind the header. -1 when it does not, or refuses.
int ztTftpSend(TftpConnection& connection, const std::vector<uint8_t>& packet, TftpOperation wanted,
               uint16_t number, std::vector<uint8_t>& bytes, std::span<const uint8_t>* data = nullptr) {
    const int patience = orDefault(ztTftpTimeout, 10),
              interval = std::min(orDefault(ztTftpReXmit, 2), patience);
    const uint64_t end = tickIn(static_cast<uint64_t>(patience));
    while (tick64Get() < end) {
        post(connection, packet);
        const uint64_t again = std::min(end, tickIn(static_cast<uint64_t>(std::max(interval, 1))));
        while (const auto answer = receive(connection, bytes, again)) {
            if (answer->operation == tftp_error)
                return fail(tftp_server_error + (answer->number <= last_known_error ? answer->number : 0));
            if (answer->operation != wanted) continue;
            if (answer->number == number) {
                if (data) *data = answer->data;
                return 0;
            }
            // It sends its last block again, since our acknowledgement was lost.
            if (wanted == tftp_data && answer->number == static_cast<uint16_t>(number - 1)) break;
        }
    }
    return fail(tftp_time_out);
}

int writeAll(int descriptor, std::string_view data) {
    while (!data.empty()) {
        const int written = write(descriptor, data.data(), static_cast<int>(data.size()));
        if (written <= 0) return fail(tftp_protocol);
        data.remove_prefix(static_cast<size_t>(written));
    }
    return 0;
}

// False when the reader does not want more.
bool waitForReader(MsgQ* queue, int wait) {
    char message[16] = "";
    int patience = wait > 0 ? wait_forever : 0;
    while (msgQReceive(queue, message, sizeof message - 1, patience) > 0) {
        if (!std::strncmp(message, "abort", 5)) return false;
        patience = 0;
        std::fill(std::begin(message), std::end(message), 0);
    }
    return true;
}

bool goodName(const char* file) {
    return file && *file && std::strlen(file) <= longest_file_name;
}

// -------------------------------------------------------------------------------------- transfers of their own

Semaphore* ztTftpMSem = nullptr; // taken as long as a transfer runs

struct Transfer {
    MsgQ* queue;
    int family;
    std::string host;
    uint16_t port;
    std::string file, command, mode;
    int data, errors, wait;
};

void ztTftpTask(const Transfer& transfer) {
    const TftpHost host{transfer.queue, transfer.family, transfer.host.c_str()};
    if (ztTftpCopy(host, transfer.port, transfer.file.c_str(), transfer.command.c_str(), transfer.mode.c_str(),
                   transfer.data, transfer.wait) < 0)
        fdprintf(transfer.errors, "tftp transfer failed: error 0x%x\n", static_cast<unsigned>(errno));
    close(transfer.errors); // before the data ends: who sees that end then finds the text
    close(transfer.data);
    semGive(ztTftpMSem);
}

void limitWaits(int descriptor) {
    const timeval time{patience_with_reader, 0};
    setsockopt(descriptor, socket_option::level, socket_option::send_time_out, time);
    setsockopt(descriptor, socket_option::level, socket_option::receive_time_out, time);
}

} // namespace

TftpConnectionPointer ztTftpInit(int family) {
    auto* connection = new TftpConnection{.family = family};
    connection->socket = socket(family, socket_datagram, 0);
    TftpConnectionPointer owner(connection);
    return connection->socket < 0 ? nullptr : std::move(owner);
}

void TftpQuit::operator()(TftpConnection* connection) const {
    if (connection->socket >= 0) close(connection->socket);
    delete connection;
}

int ztTftpModeSet(TftpConnection* connection, const char* mode) {
    if (!connection) return fail(tftp_no_connection);
    constexpr struct {
        const char *name, *mode;
    } modes[] = {{"ascii", "netascii"},
                 {"netascii", "netascii"},
                 {"binary", "octet"},
                 {"image", "octet"},
                 {"octet", "octet"}};
    for (const auto& known : modes)
        if (mode && !std::strcmp(mode, known.name)) return connection->mode = known.mode, 0;
    return fail(tftp_bad_mode);
}

static bool readIpxHost(const char* text, sockaddr_nw* address) {
    unsigned network = 0;
    unsigned long long node = 0;
    int end = 0;
    if (std::sscanf(text, "%8x:%12llx%n", &network, &node, &end) != 2 || text[end]) return false;
    address->snw_network = swap32(network);
    for (uint8_t& byte : address->snw_node)
        byte = static_cast<uint8_t>(node >> 8 * (std::end(address->snw_node) - &byte - 1));
    return true;
}

int ztTftpPeerSet(TftpConnection* connection, const char* host, uint16_t port) {
    if (!connection) return fail(tftp_no_connection);
    if (!port) port = tftp_port;
    connection->has_answered = false;
    if (connection->family == family_ipx) {
        sockaddr_nw server{.snw_socket = swap16(port)};
        if (!readIpxHost(host, &server)) return fail(tftp_unknown_host);
        std::memcpy(static_cast<void*>(&connection->server), &server, sizeof server);
        return 0;
    }
    const uint32_t address = hostGetByName(host);
    if (address == no_host) return fail(tftp_unknown_host);
    const sockaddr_in server = ipv4Address(address, port);
    std::memcpy(static_cast<void*>(&connection->server), &server, sizeof server);
    return 0;
}

int ztTftpGet(TftpConnection* connection, const char* file, int data, MsgQ* queue, int wait) {
    if (!connection) return fail(tftp_no_connection);
    if (!goodName(file)) return fail(tftp_bad_argument);
    const sockaddr_storage first_port = connection->server;
    std::vector<uint8_t> packet = ztTftpRequestCreate(tftp_read, file, connection->mode), answer;
    ztAsciiToFile text;
    for (uint16_t block = 1;; ++block) {
        std::span<const uint8_t> part;
        if (ztTftpSend(*connection, packet, tftp_data, block, answer, &part) < 0) {
            if (errno != tftp_illegal_operation || !connection->isText() || block > 1) return -1;
            // It knows no texts, and gives their bytes.
            connection->mode = "octet";
            connection->server = first_port;
            connection->has_answered = false;
            return ztTftpGet(connection, file, data, queue, wait);
        }
        const std::string local =
            connection->isText() ? text.take(part) : std::string(part.begin(), part.end());
        if (writeAll(data, local) < 0) {
            post(*connection, ztTftpErrorCreate(0, "the file is not wanted any more"));
            return -1;
        }
        packet = tftpAcknowledgement(block);
        if (part.size() < tftp_block_size) break;
        if (queue && !waitForReader(queue, wait)) {
            post(*connection, ztTftpErrorCreate(0, "aborted"));
            return 0;
        }
    }
    post(*connection, packet);
    return writeAll(data, text.rest());
}

int ztTftpPut(TftpConnection* connection, const char* file, int data) {
    if (!connection) return fail(tftp_no_connection);
    if (!goodName(file)) return fail(tftp_bad_argument);
    std::vector<uint8_t> packet = ztTftpRequestCreate(tftp_write, file, connection->mode), answer;
    if (ztTftpSend(*connection, packet, tftp_acknowledge, 0, answer) < 0) return -1;
    std::string waiting; // read, and not sent yet
    bool at_end = false;
    for (uint16_t block = 1;; ++block) {
        while (!at_end && waiting.size() < tftp_block_size) {
            char input[tftp_block_size];
            const int length = read(data, input, sizeof input);
            if (length < 0) return fail(tftp_time_out);
            at_end = length == 0;
            const std::string_view part(input, static_cast<size_t>(length));
            waiting += connection->isText() ? ztFileToAscii(part) : std::string(part);
        }
        const size_t size = std::min(waiting.size(), tftp_block_size);
        packet = tftpData(block, {reinterpret_cast<const uint8_t*>(waiting.data()), size});
        if (ztTftpSend(*connection, packet, tftp_acknowledge, block, answer) < 0) return -1;
        waiting.erase(0, size);
        if (size < tftp_block_size) return 0;
    }
}

int ztTftpCopy(const TftpHost& host, uint16_t port, const char* file, const char* command, const char* mode,
               int data, int wait) {
    const std::string_view wanted = command ? command : "";
    if (wanted != "get" && wanted != "put") return fail(tftp_bad_command);
    const TftpConnectionPointer connection = ztTftpInit(host.family);
    if (ztTftpModeSet(connection.get(), mode) < 0 || ztTftpPeerSet(connection.get(), host.name, port) < 0)
        return -1;
    return wanted == "get" ? ztTftpGet(connection.get(), file, data, host.queue, wait)
                           : ztTftpPut(connection.get(), file, data);
}

int ztTftpXfer(const TftpHost& host, uint16_t port, const char* file, const char* command, const char* mode,
               int* data, int* errors, int seconds, int wait) {
    if (!data || !errors) return fail(tftp_bad_argument);
    *data = *errors = -1;
    if (!host.name || !command || !mode || !goodName(file)) return fail(tftp_bad_argument);
    if (!ztTftpMSem) ztTftpMSem = semBCreate(0, 1);
    semTake(ztTftpMSem, wait_forever);
    ztTftpTimeout = seconds;

    int data_pair[2], error_pair[2];
    const bool has_data = ztConnectOverLoopback(data_pair) == 0;
    const bool has_errors = has_data && ztConnectOverLoopback(error_pair) == 0;
    if (has_errors) {
        limitWaits(data_pair[0]);
        const Transfer transfer{host.queue, host.family, host.name,    port,          file,
                                command,    mode,        data_pair[0], error_pair[0], wait};
        if (taskSpawn("tZtTftpTask", 70, 0, 8192, [transfer] { ztTftpTask(transfer); }) != -1) {
            *data = data_pair[1];
            *errors = error_pair[1];
            return 0;
        }
        for (int descriptor : error_pair)
            close(descriptor);
    }
    if (has_data)
        for (int descriptor : data_pair)
            close(descriptor);
    semGive(ztTftpMSem);
    return -1;
}

} // namespace vireo
