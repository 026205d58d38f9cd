#include "net/sockets/http_client.h"

#include "board/kernel/kernel.h"
#include "net/sockets/socket.h"
#include "platform/task.h"
#include "tests/support/network/wire_port.h"

#include <gtest/gtest.h>
#include <string_view>

namespace vireo {
namespace {

TEST(HttpClient, LeavesAServerThatPoursHeadsWithoutEnd) {
    constexpr uint32_t port = 8000;
    WirePort::start();
    kernel::setClock(kernel::Clock::real);
    const int listener = socket(family_ipv4, socket_stream, 0);
    const sockaddr_in here = ipv4Address(loopback_ipv4, port);
    ASSERT_EQ(bind(listener, &here), 0);
    ASSERT_EQ(listen(listener, 1), 0);
    taskSpawn("server", 70, 0, 0x4000, [listener] {
        constexpr std::string_view head = "HTTP/1.1 100 Continue\r\n\r\n";
        const int client = accept(listener, nullptr, nullptr);
        while (send(client, head.data(), head.size(), 0) > 0) {
        }
        close(client);
    });
    EXPECT_EQ(httpAsk(loopbackServer(port), {.path = "/"}, 100).status, -1);
}

} // namespace
} // namespace vireo
