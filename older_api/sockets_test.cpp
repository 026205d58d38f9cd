#include "net/sockets/names.h"
#include "older_api/qv_bsd.h"
#include "older_api/qv_net.h"
#include "platform/errors.h"
#include "tests/support/network/wire_port.h"

#include <gtest/gtest.h>

namespace vireo {
namespace {

struct OlderSockets : testing::Test {
    WirePort& port = WirePort::start();
    const sockaddr_in there = ipv4Address(loopback_ipv4, 7000);
    static int errorOf(int result) { return result < 0 ? errno : 0; }
};

TEST_F(OlderSockets, ResourceRecordsAnswerResultCodes) {
    vireo_resource_t *listening, *connecting, *accepted;
    ASSERT_EQ(qvNetSocket(&listening, family_ipv4, socket_stream, 0), qv_ok);
    ASSERT_EQ(qvNetSocket(&connecting, family_ipv4, socket_stream, 0), qv_ok);
    const auto* address = reinterpret_cast<const sockaddr*>(&there);
    EXPECT_EQ(qvNetBind(listening, address, sizeof there), qv_ok);
    EXPECT_EQ(qvNetListen(listening, 0), qv_ok);
    EXPECT_EQ(qvNetSetNonBlocking(listening, 1), qv_ok);
    EXPECT_EQ(qvNetAccept(listening, &accepted, nullptr, nullptr), qv_in_progress);
    EXPECT_EQ(qvNetConnect(connecting, address, sizeof there), qv_ok);
    EXPECT_EQ(qvNetAccept(listening, &accepted, nullptr, nullptr), qv_ok);
    EXPECT_EQ(qvNetSetNonBlocking(accepted, 1), qv_ok);
    char text[10];
    EXPECT_EQ(qvNetRecv(accepted, text, sizeof text, 0), qv_no_data_now);
    EXPECT_EQ(qvNetSend(connecting, "abc", 3, 0), 3u);

    qvHandle handle;
    ASSERT_EQ(qvHandleCreate(&handle), qv_ok);
    EXPECT_EQ(qvHandleAddResourceMode(handle, accepted, qv_read), qv_ok);
    EXPECT_EQ(qvBlock(handle, nullptr), qv_ok);
    EXPECT_EQ(qvHandleQueryResource(handle, accepted, qv_read), 1u);
    ZbufId chain;
    int length = 100;
    EXPECT_EQ(qvNetZbufSockRecv(accepted, &chain, 0, &length), qv_ok);
    EXPECT_EQ(length, 3);
    zbufDelete(chain);
    length = -1;
    EXPECT_EQ(qvNetZbufSockRecv(accepted, &chain, 0, &length), qv_bad_resource);

    EXPECT_EQ(qvNetClose(&accepted), qv_ok);
    EXPECT_EQ(accepted, nullptr);
    EXPECT_EQ(qvNetClose(&accepted), qv_bad_resource);
    EXPECT_EQ(qvNetSend(accepted, "abc", 3, 0), qv_bad_resource);
    EXPECT_EQ(qvHandleDestroy(&handle), qv_ok);
    EXPECT_EQ(qvNetClose(&connecting), qv_ok);
    EXPECT_EQ(qvNetClose(&listening), qv_ok);
}

TEST_F(OlderSockets, DescriptorsOfThePosixFamilyAnswerAFewErrors) {
    EXPECT_EQ(errorOf(qvBSDSocket(17, socket_stream, 0)), error_family_unsupported);
    EXPECT_EQ(errorOf(qvBSDSocket(family_ipv4, socket_raw, 0)), error_invalid);
    const int client = qvBSDSocket(family_ipv4, socket_stream, 0);
    EXPECT_EQ(errorOf(qvBSDBind(client, nullptr, 16)), error_invalid);
    EXPECT_EQ(errorOf(qvBSDShutdown(client, shut_both)), error_not_connected);
    EXPECT_EQ(errorOf(qvBSDShutdown(client, 3)), error_invalid);
    EXPECT_EQ(errorOf(qvBSDClose(400)), error_bad_descriptor);
}

TEST_F(OlderSockets, FindHostsByName) {
    hostAdd("printer", ipv4(10, 1, 2, 50));
    hostent* entry;
    char buffer[host_entry_size];
    EXPECT_EQ(qvNetIPGetHostByName("printer", &entry, buffer), qv_ok);
    EXPECT_EQ(loadLittle32(entry->h_addr_list[0]), ipv4(10, 1, 2, 50));
    EXPECT_EQ(qvNetIPGetHostByName("unknown", &entry, buffer), qv_failed);
}

} // namespace
} // namespace vireo
