#pragma once

// Clients and a host without sockets: tests say what arrives when, and see every buffer.

#include "kits/http/request.h"
#include "kits/http/secondary.h"
#include "kits/http/server.h"

#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <utility>

namespace http {

struct EwaNetHandle {
    EwsConnection* kit = nullptr;
    std::string received; // by the client
    EwaNetBuffer* output = nullptr;
    bool reads = true; // the client takes what is sent
    int cleanups = 0, ends = 0;
};

} // namespace http

namespace demo {

// The server behind the kit, to which /printer/ is forwarded.
struct MemoryPrinter {
    int handle = 0; // the kit's
    bool reachable = true, open = false, stopped = false;
    bool broken = false;                    // sending fails until the connection is opened anew
    int times_opened = 0, times_closed = 0; // closed by the kit
    size_t takes = SIZE_MAX;                // bytes of a request at a time
    std::string received;

    void answer(std::string_view reply); // and a round of the loop
    void close();
};

extern MemoryPrinter printer;
extern int wakeups;
extern const char* substitute; // for documents that do not exist

void startKit(); // with the demo's pages
size_t buffersInUse();

class KitTest : public testing::Test {
protected:
    KitTest() { startKit(); }
    ~KitTest() override {
        http::ewsEnd();
        EXPECT_EQ(buffersInUse(), 0u);
    }
};

class Client {
public:
    Client();
    ~Client();
    Client(const Client&) = delete;

    // Sends in pieces, with a round of the host's loop after each, or only after the last of them.
    void send(std::string_view text, size_t piece = 5000, bool at_once = false);
    void close(); // the client goes away
    void setReads(bool reads);
    std::string take() { return std::exchange(record.received, {}); } // what came since the last call
    bool ended() const { return record.ends > 0; }
    http::EwsContext* context() { return http::ewsNetContext(record.kit); }

    http::EwaNetHandle record;
};

int statusOf(const std::string& reply);
std::string bodyOf(const std::string& reply);

// The whole exchange of one request on a connection of its own.
std::string ask(std::string_view request, size_t piece = 5000);
std::string get(const std::string& path, const std::string& headers = {});
std::string post(const std::string& path, const std::string& body, const std::string& headers = {});

inline const std::string login = "Authorization: Basic YWRtaW46c2VjcmV0\r\n"; // admin:secret

} // namespace demo
