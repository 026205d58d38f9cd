#include "tests/http_demo/memory_host.h"

#include "tests/http_demo/answers.h"

#include <algorithm>
#include <memory>
#include <mutex>

using namespace http;

namespace demo {

MemoryPrinter printer;
int wakeups = 0;
const char* substitute = nullptr;

namespace {

// As many and as large as on the card. Each block is a piece of heap of its own, so that sanitizers watch its ends.
constexpr size_t buffer_size = 5840, buffer_count = 48;
std::unique_ptr<uint8_t[]> blocks[buffer_count];

EwaNetBuffer* allocBuffer() {
    for (size_t i = 0; i < buffer_count; ++i) {
        if (blocks[i]) continue;
        blocks[i] = std::make_unique<uint8_t[]>(buffer_size);
        return new EwaNetBuffer{nullptr, static_cast<int32_t>(i), buffer_size, blocks[i].get()};
    }
    return nullptr;
}

void freeBuffers(EwaNetBuffer* chain) {
    while (chain) {
        std::unique_ptr<EwaNetBuffer> buffer(chain);
        blocks[buffer->block].reset();
        chain = buffer->next;
    }
}

void transmit(EwaNetHandle& record) {
    while (EwaNetBuffer* buffer = record.output) {
        if (!record.reads) {
            if (record.kit) ewsNetFlowControl(record.kit);
            return;
        }
        record.received.append(reinterpret_cast<char*>(buffer->data), buffer->length);
        record.output = std::exchange(buffer->next, nullptr);
        freeBuffers(buffer);
        if (record.kit) ewsNetUnFlowControl(record.kit);
    }
}

int sendChain(EwaNetHandle* record, EwaNetBuffer* chain) {
    EwaNetBuffer** end = &record->output;
    while (*end)
        end = &(*end)->next;
    *end = chain;
    transmit(*record);
    return 0;
}

void endConnection(EwaNetHandle* record) {
    ++record->ends;
    record->kit = nullptr;
}

std::mutex task_lock;

Hooks memoryHooks() {
    return {
        .ewaNetHTTPSend = sendChain,
        .ewaNetHTTPEnd = endConnection,
        .ewaNetHTTPCleanup = [](EwaNetHandle* record) { ++record->cleanups; },
        .ewaNetBufferAlloc = allocBuffer,
        .ewaNetBufferFree = freeBuffers,
        .ewaResumeWakeup = [](EwsContext*) { ++wakeups; },
        .ewaTaskLock = [] { task_lock.lock(); },
        .ewaTaskUnlock = [] { task_lock.unlock(); },
        .ewaDocumentFault = [](EwsContext*, const char*) { return substitute; },
        .ewaNetLocalHostName = [](EwsContext*) { return "card"; },
        .ewaSecondaryData =
            [](void*, EwsContext*, const uint8_t* data, size_t length) {
                size_t taken = std::min(length, printer.takes);
                printer.received.append(reinterpret_cast<const char*>(data), taken);
                return printer.broken ? -1 : static_cast<int>(taken);
            },
        .ewaSecondaryClose =
            [](void*) {
                ++printer.times_closed;
                printer.open = printer.broken = false;
            },
        .ewaSecondaryFlowControl = [](void*) { printer.stopped = true; },
        .ewaSecondaryUnFlowControl = [](void*) { printer.stopped = false; },
    };
}

const char* printerHook(EwsContext* context, const char* path) {
    if (!std::string_view(path).starts_with("/printer/")) return nullptr;
    if (!printer.reachable) return ewsContextSendError(context, ews_http_status_503), path;
    if (!std::exchange(printer.open, true)) {
        ++printer.times_opened;
        ewsSecondaryOpened(printer.handle);
    }
    ewsSecondaryRedirect(context, printer.handle);
    return path + 8;
}

// Rounds of the loop until the kit asks for no more.
void runLoop() {
    do {
        wakeups = 0;
        ewsRun();
    } while (wakeups > 0);
}

} // namespace

void MemoryPrinter::answer(std::string_view reply) {
    ewsSecondaryData(handle, reinterpret_cast<const uint8_t*>(reply.data()), reply.size());
    runLoop();
}

void MemoryPrinter::close() {
    open = false;
    ewsSecondaryClosed(handle);
    runLoop();
}

void startKit() {
    startDemo(memoryHooks());
    printer = {};
    printer.handle = ewsSecondaryRegister(&printer);
    ewsUrlHookRegisterPosition(printerHook, 2);
    wakeups = 0;
    substitute = nullptr;
}

size_t buffersInUse() {
    return static_cast<size_t>(
        std::count_if(std::begin(blocks), std::end(blocks), [](auto& block) { return !!block; }));
}

Client::Client() {
    record.kit = ewsNetHTTPStart(&record);
}

Client::~Client() {
    if (record.kit) close();
    freeBuffers(record.output);
}

void Client::send(std::string_view text, size_t piece, bool at_once) {
    while (!text.empty() && record.kit) {
        EwaNetBuffer* buffer = allocBuffer();
        ASSERT_TRUE(buffer);
        buffer->length = static_cast<uint32_t>(
            text.copy(reinterpret_cast<char*>(buffer->data), std::min(piece, buffer_size)));
        text.remove_prefix(buffer->length);
        ewsNetHTTPReceive(record.kit, buffer);
        if (!at_once || text.empty()) runLoop();
    }
}

void Client::close() {
    ewsInternalAbort(context());
    runLoop();
}

void Client::setReads(bool reads) {
    record.reads = reads;
    transmit(record);
    runLoop();
}

int statusOf(const std::string& reply) {
    return reply.size() < 12 ? 0 : std::stoi(reply.substr(9, 3));
}

std::string bodyOf(const std::string& reply) {
    size_t end = reply.find("\r\n\r\n");
    return end == reply.npos ? "" : reply.substr(end + 4);
}

std::string ask(std::string_view request, size_t piece) {
    Client client;
    client.send(request, piece);
    return client.take();
}

std::string get(const std::string& path, const std::string& headers) {
    return ask("GET " + path + " HTTP/1.1\r\nHost: card\r\n" + headers + "\r\n");
}

std::string post(const std::string& path, const std::string& body, const std::string& headers) {
    return ask("POST " + path + " HTTP/1.1\r\nHost: card\r\n" + headers +
               "Content-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body);
}

} // namespace demo
