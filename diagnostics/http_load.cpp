// Fetches the device's own pages.

#include "datastore/dm.h"
#include "diagnostics/embedded_tests.h"
#include "net/sockets/socket.h"

#include <cstdlib>
#include <span>

namespace vireo {

namespace {

constexpr Key key_printer_web_port = 0x08340150;

// The printer serves its own pages, if it has any.
constexpr const char* printer_pages[] = {
    "/qv/device/this.PageDispatcher?nav=qv.Config",     "/qv/device/this.PageDispatcher?nav=qv.Supplies",
    "/qv/device/this.PageDispatcher?nav=qv.EventLog",   "/qv/device/this.PageDispatcher?nav=qv.Usage",
    "/qv/device/this.PageDispatcher?nav=qv.DeviceInfo", "/qv/device/this.PageDispatcher?nav=qv.Print"};
constexpr const char* card_pages[] = {
    "/qv/orvane/all_protocols.html", "/qv/orvane/application_param.htm", "/qv/orvane/configpage.htm",
    "/qv/orvane/index.html",         "/qv/orvane/index_down.htm",        "/qv/orvane/index_top.htm",
    "/qv/orvane/zt_diag.htm",        "/qv/orvane/refresh.htm",           "/qv/orvane/security_status.html"};

// The status of the answer; 0 when there was none. The server does not send this client on to HTTPS.
int fetch(const std::string& path) {
    constexpr timeval patience{30, 0};
    constexpr uint16_t http = 80;
    const int server = socket(family_ipv4, socket_stream, 0);
    if (server < 0) return 0;
    const sockaddr_in address = ipv4Address(loopback_ipv4, http);
    const std::string request = "GET " + path +
                                " HTTP/1.1\r\nHost: 127.0.0.1\r\nUser-Agent: qv Proxy/2.0\r\n"
                                "Accept-Language: en\r\nConnection: close\r\n\r\n";
    std::string head;
    setsockopt(server, socket_option::level, socket_option::receive_time_out, patience);
    if (connect(server, &address) >= 0 &&
        send(server, request.data(), int(request.size()), 0) == int(request.size())) {
        char piece[2048];
        for (int length; (length = recv(server, piece, sizeof piece, 0)) > 0;)
            if (head.size() < sizeof piece) head.append(piece, size_t(length));
    }
    close(server);
    constexpr std::string_view protocol = "HTTP/1.";
    return head.starts_with(protocol) && head.size() > 12 ? std::atoi(head.c_str() + protocol.size() + 2) : 0;
}

class HttpTest final : public LoadJob {
public:
    HttpTest() : LoadJob("tHTTPJobTask") {}

    std::vector<std::string> statistics() const override {
        return {"HTTP TEST:", countLine("Number of GET requests issued", requests_),
                countLine("Number of GET requests failed", failures_)};
    }

private:
    void run() override {
        requests_ = failures_ = 0;
        while (!stopping()) {
            if (dmGetUint32D(key_printer_web_port, 0)) fetchAll(printer_pages);
            fetchAll(card_pages);
        }
    }

    // A page that wants a password has answered, too.
    void fetchAll(std::span<const char* const> pages) {
        constexpr int good = 200, wants_password = 401;
        for (const char* page : pages) {
            if (stopping()) return;
            randomDelay(50, 150);
            ++requests_;
            const int status = fetch(page);
            failures_ += status != good && status != wants_password;
        }
    }

    int requests_ = 0, failures_ = 0;
};

} // namespace

std::unique_ptr<LoadJob> httpTest() {
    return std::make_unique<HttpTest>();
}

} // namespace vireo
