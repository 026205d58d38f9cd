#include "tests/http_demo/tcp_host.h"

#include "kits/http/request.h"

#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <memory>
#include <mutex>
#include <netinet/tcp.h>
#include <string>
#include <string_view>
#include <sys/epoll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>
#include <utility>
#include <vector>

using namespace http;

namespace demo {

namespace {

HostOptions options;
int listener = -1, poller = -1, wakeup = -1;
std::vector<EwaNetHandle*> connections;
std::mutex task_lock;
volatile std::sig_atomic_t ending = 0;

int64_t now() {
    using namespace std::chrono;
    return duration_cast<seconds>(steady_clock::now().time_since_epoch()).count();
}

void watch(int socket, uint32_t events, void* what, bool known = true) {
    epoll_event event{};
    event.events = events;
    event.data.ptr = what;
    epoll_ctl(poller, known ? EPOLL_CTL_MOD : EPOLL_CTL_ADD, socket, &event);
}

// ---------------------------------------------------------------------------------------------------- buffers

constexpr size_t buffer_size = 16384, buffer_limit = 1024;
std::vector<EwaNetBuffer*> free_buffers;
std::vector<std::unique_ptr<uint8_t[]>> blocks;

EwaNetBuffer* allocBuffer() {
    if (free_buffers.empty()) {
        if (blocks.size() == buffer_limit) return nullptr;
        // The block holds its descriptor as well.
        blocks.push_back(std::make_unique<uint8_t[]>(sizeof(EwaNetBuffer) + buffer_size));
        free_buffers.push_back(new (blocks.back().get()) EwaNetBuffer);
    }
    EwaNetBuffer* buffer = free_buffers.back();
    free_buffers.pop_back();
    *buffer = {nullptr, 0, buffer_size, reinterpret_cast<uint8_t*>(buffer + 1)};
    return buffer;
}

void freeBuffers(EwaNetBuffer* chain) {
    while (chain) {
        free_buffers.push_back(chain);
        chain = chain->next;
    }
}

// ----------------------------------------------------------------------------------------------------- output

void closeConnection(EwaNetHandle* connection) {
    freeBuffers(connection->output);
    close(connection->socket);
    std::erase(connections, connection);
    delete connection;
}

// Writes what the socket takes. False when the connection is broken.
bool transmit(EwaNetHandle* connection) {
    while (EwaNetBuffer* buffer = connection->output) {
        ssize_t sent = send(connection->socket, buffer->data, buffer->length, MSG_NOSIGNAL);
        if (sent < 0 && errno == EAGAIN) {
            if (connection->kit) ewsNetFlowControl(connection->kit);
            return true;
        }
        if (sent < 0) return false;
        connection->idle_since = now();
        buffer->data += sent;
        buffer->length -= static_cast<uint32_t>(sent);
        if (buffer->length > 0) continue;
        connection->output = buffer->next;
        buffer->next = nullptr;
        freeBuffers(buffer);
    }
    if (connection->kit) ewsNetUnFlowControl(connection->kit);
    return true;
}

int sendChain(EwaNetHandle* connection, EwaNetBuffer* chain) {
    EwaNetBuffer** end = &connection->output;
    while (*end)
        end = &(*end)->next;
    *end = chain;
    return transmit(connection) ? 0 : 2;
}

void endConnection(EwaNetHandle* connection) {
    connection->kit = nullptr;
    if (connection->output)
        watch(connection->socket, EPOLLOUT, connection); // the rest still goes out
    else
        closeConnection(connection);
}

void wake(EwsContext*) {
    uint64_t one = 1;
    [[maybe_unused]] ssize_t written = write(wakeup, &one, sizeof one);
}

const char* localHostName(EwsContext*) {
    return "127.0.0.1";
}

// ------------------------------------------------------------------------------------------ the printer's server

struct Printer {
    int handle = 0; // the kit's
    int socket = -1;
} printer;

void closePrinter(void*) {
    if (printer.socket < 0) return;
    close(printer.socket);
    printer.socket = -1;
}

bool connectPrinter() {
    if (printer.socket >= 0) return true;
    printer.socket = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(options.printer_port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (connect(printer.socket, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0) {
        closePrinter(nullptr);
        return false;
    }
    watch(printer.socket, EPOLLIN, &printer, false);
    ewsSecondaryOpened(printer.handle);
    return true;
}

int sendToPrinter(void*, EwsContext*, const uint8_t* data, size_t length) {
    ssize_t sent = send(printer.socket, data, length, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent < 0 && errno != EAGAIN) return -1;
    if (sent < static_cast<ssize_t>(length)) watch(printer.socket, EPOLLIN | EPOLLOUT, &printer);
    return sent < 0 ? 0 : static_cast<int>(sent);
}

void stopReadingPrinter(void*) {
    watch(printer.socket, 0, &printer);
}
void goOnReadingPrinter(void*) {
    if (printer.socket >= 0) watch(printer.socket, EPOLLIN, &printer);
}

void printerReady(uint32_t events) {
    if (events & EPOLLOUT) {
        watch(printer.socket, EPOLLIN, &printer);
        ewsSecondaryUnFlowControl(printer.handle);
    }
    if (!(events & (EPOLLIN | EPOLLHUP | EPOLLERR))) return;
    uint8_t data[4096];
    ssize_t length = recv(printer.socket, data, sizeof data, MSG_DONTWAIT);
    if (length < 0 && errno == EAGAIN) return;
    if (length > 0) return ewsSecondaryData(printer.handle, data, static_cast<size_t>(length));
    ewsSecondaryClosed(printer.handle);
    closePrinter(nullptr);
}

// ---------------------------------------------------------------------------------------------------- the loop

void acceptConnection() {
    int socket = accept4(listener, nullptr, nullptr, SOCK_NONBLOCK);
    if (socket < 0) return;
    int on = 1;
    setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    auto* connection = new EwaNetHandle{.socket = socket, .idle_since = now()};
    connection->kit = ewsNetHTTPStart(connection);
    connection->events = EPOLLIN;
    watch(socket, EPOLLIN, connection, false);
    connections.push_back(connection);
}

void receive(EwaNetHandle* connection) {
    EwaNetBuffer* buffer = allocBuffer();
    if (!buffer) return ewsNetHTTPAbort(connection->kit);
    ssize_t length = recv(connection->socket, buffer->data, buffer->length, 0);
    connection->idle_since = now();
    if (length > 0) {
        buffer->length = static_cast<uint32_t>(length);
        ewsNetHTTPReceive(connection->kit, buffer);
        return;
    }
    freeBuffers(buffer);
    if (length == 0 || errno != EAGAIN) ewsInternalAbort(ewsNetContext(connection->kit));
}

void connectionReady(EwaNetHandle* connection, uint32_t events) {
    if (events & EPOLLOUT) {
        bool whole = transmit(connection);
        if (!connection->kit && (!whole || !connection->output)) return closeConnection(connection);
        if (!whole) ewsNetHTTPAbort(connection->kit);
    }
    if (connection->kit && events & (EPOLLIN | EPOLLHUP | EPOLLERR)) receive(connection);
}

void updateInterest() {
    int64_t time = now();
    for (EwaNetHandle* connection : connections) {
        if (!connection->kit) continue;
        bool wants = ewsNetWantsInput(connection->kit);
        uint32_t events = (wants ? EPOLLIN : 0u) | (connection->output ? EPOLLOUT : 0u);
        if (events != std::exchange(connection->events, events)) watch(connection->socket, events, connection);
        if (!ewsNetAwaitsClient(connection->kit)) connection->idle_since = time;
        if (time - connection->idle_since >= options.idle_seconds) ewsNetHTTPAbort(connection->kit);
    }
}

} // namespace

Hooks hostHooks() {
    return {.ewaNetHTTPSend = sendChain,
            .ewaNetHTTPEnd = endConnection,
            .ewaNetHTTPCleanup = [](EwaNetHandle*) {},
            .ewaNetBufferAlloc = allocBuffer,
            .ewaNetBufferFree = freeBuffers,
            .ewaResumeWakeup = wake,
            .ewaTaskLock = [] { task_lock.lock(); },
            .ewaTaskUnlock = [] { task_lock.unlock(); },
            .ewaNetLocalHostName = localHostName,
            .ewaSecondaryData = sendToPrinter,
            .ewaSecondaryClose = closePrinter,
            .ewaSecondaryFlowControl = stopReadingPrinter,
            .ewaSecondaryUnFlowControl = goOnReadingPrinter};
}

const char* printerHook(EwsContext* context, const char* path) {
    constexpr std::string_view prefix = "/printer/";
    static std::string url;
    if (!options.printer_port || !std::string_view(path).starts_with(prefix)) return nullptr;
    if (!connectPrinter()) return ewsContextSendError(context, ews_http_status_502), path;
    ewsSecondaryRedirect(context, printer.handle);
    char query[1024];
    url = path + prefix.size() - 1;
    if (ewsCGIQueryStringEscaped(context, query, sizeof query)) url.append("?").append(query);
    return url.c_str();
}

uint16_t openHost(const HostOptions& chosen) {
    options = chosen;
    poller = epoll_create1(0);
    wakeup = eventfd(0, EFD_NONBLOCK);
    listener = socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK, 0);
    int on = 1;
    setsockopt(listener, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(options.port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    if (bind(listener, reinterpret_cast<sockaddr*>(&address), size) != 0 || listen(listener, 128) != 0 ||
        getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size) != 0)
        return 0;
    watch(listener, EPOLLIN, &listener, false);
    watch(wakeup, EPOLLIN, &wakeup, false);
    if (options.printer_port) printer.handle = ewsSecondaryRegister(&printer);
    for (int signal : {SIGTERM, SIGINT})
        std::signal(signal, [](int) {
            ending = 1;
            wake(nullptr);
        });
    return ntohs(address.sin_port);
}

void serve() {
    constexpr int idle_check = 1000; // milliseconds
    epoll_event events[64];
    while (!ending) {
        ewsRun();
        updateInterest();
        int count = epoll_wait(poller, events, std::size(events), idle_check);
        for (int i = 0; i < count; ++i) {
            void* what = events[i].data.ptr;
            if (what == &listener) {
                acceptConnection();
            } else if (what == &wakeup) {
                uint64_t number;
                [[maybe_unused]] ssize_t length = read(wakeup, &number, sizeof number);
            } else if (what == &printer) {
                printerReady(events[i].events);
            } else {
                connectionReady(static_cast<EwaNetHandle*>(what), events[i].events);
            }
        }
    }
    ewsEnd();
    while (!connections.empty())
        closeConnection(connections.back());
}

} // namespace demo
