#include "net/sockets/domain.h"

#include "buffers/zbuf.h"
#include "platform/errors.h"
#include "tests/support/network/wire_port.h"

#include <cstring>
#include <gtest/gtest.h>

namespace vireo {
namespace {

constexpr int family_toy = 99, toy_level = 5, toy_option = 1;

// A protocol that does nothing by itself: the test plays the wire.
std::vector<DomainSocket*> attached;
int option_value = 0;

int request(DomainSocket* socket, int request, Packet* data, sockaddr_storage*, void*) {
    m_freem(data);
    if (request == request_attach) {
        attached.push_back(socket);
        socket->control_block = socket;
        return soreserve(socket, 1000, 1000);
    }
    return 0;
}

int option(DomainSocket*, OptionRequest* request) {
    if (request->option != toy_option || request->length < int(sizeof option_value)) return error_invalid;
    request->length = sizeof option_value;
    request->set ? std::memcpy(&option_value, request->value, sizeof option_value)
                 : std::memcpy(request->value, &option_value, sizeof option_value);
    return 0;
}

const Domain toy{
    family_toy,
    "toy",
    {{.type = socket_stream, .flags = Protocol::connection_required, .request = request, .options = option},
     {.type = socket_datagram, .flags = Protocol::atomic, .request = request}}};

class DomainLayer : public testing::Test {
protected:
    void SetUp() override {
        WirePort::start();
        addDomain(&toy);
        sockLibAdd(bsdSockLibInit(), family_toy, family_toy);
    }
};

TEST_F(DomainLayer, AConnectionThatEndsBeforeItIsAcceptedMakesRoom) {
    const int listener = socket(family_toy, socket_stream, 0);
    ASSERT_EQ(listen(listener, 1), 0);
    DomainSocket* const listening = attached.back();
    for (int round = 0; round < 10; ++round) {
        DomainSocket* const caller = sonewconn(listening, round % 2 ? socket_connected : 0);
        ASSERT_NE(caller, nullptr) << "after " << round;
        soisdisconnected(caller);
        sofree(caller);
    }
    EXPECT_FALSE(listening->readable());

    DomainSocket* const caller = sonewconn(listening, socket_connected);
    sbappend(caller->received, packetFrom("last words", 10));
    soisdisconnected(caller);
    const int accepted = accept(listener, nullptr, nullptr);
    char words[20] = {};
    EXPECT_EQ(recv(accepted, words, sizeof words, 0), 10) << "what came before the end is not lost";
}

TEST_F(DomainLayer, ReadersGetPastAnEmptyDatagram) {
    const int receiver = socket(family_toy, socket_datagram, 0);
    {
        NetworkLock lock;
        sbappendrecord(attached.back()->received, packetFrom("", 0));
        sbappendrecord(attached.back()->received, packetFrom("next", 4));
    }
    int length = 100;
    EXPECT_EQ(zbufSockRecv(receiver, 0, &length), 0u);
    EXPECT_EQ(length, 0);
    length = 100;
    const ZbufId chain = zbufSockRecv(receiver, 0, &length);
    EXPECT_EQ(length, 4);
    zbufDelete(chain);
}

TEST_F(DomainLayer, OptionsOfAProtocolReachIt) {
    const int descriptor = socket(family_toy, socket_stream, 0);
    const DomainSocket* const stream = attached.back();
    int value = 0, length = sizeof value;
    EXPECT_EQ(setsockopt(descriptor, toy_level, toy_option, 42), 0);
    EXPECT_EQ(getsockopt(descriptor, toy_level, toy_option, &value, &length), 0);
    EXPECT_EQ(value, 42);
    EXPECT_EQ(setsockopt(descriptor, toy_level, toy_option + 1, 42), -1);
    EXPECT_EQ(setsockopt(socket(family_toy, socket_datagram, 0), toy_level, toy_option, 42), -1)
        << "it has none";
    EXPECT_EQ(setsockopt(descriptor, socket_option::level, socket_option::receive_buffer, 50), 0);
    EXPECT_EQ(stream->received.limit, 50);
}

} // namespace
} // namespace vireo
