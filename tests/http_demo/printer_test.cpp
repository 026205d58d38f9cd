// Requests that are forwarded to a server behind the kit.

#include "tests/http_demo/memory_host.h"

#include <gmock/gmock.h>

using namespace demo;
using namespace http;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

namespace {

struct Forwarding : KitTest {};

std::string request(const std::string& path) {
    return "GET /printer" + path + " HTTP/1.1\r\nHost: a\r\n\r\n";
}

} // namespace

TEST_F(Forwarding, RequestAndReplyPassWithoutWhatBelongsToTheConnection) {
    Client client;
    client.send("POST /printer/x?y=%20 HTTP/1.1\r\nHost: a\r\nConnection: close\r\nX-Mine: 1\r\nExpect: "
                "100-continue\r\n"
                "Transfer-Encoding: chunked\r\n\r\n");
    EXPECT_THAT(client.take(), StartsWith("HTTP/1.1 100 "));
    client.send("3\r\nabc\r\n0\r\n\r\n");
    EXPECT_EQ(
        printer.received,
        "POST /x HTTP/1.1\r\nTransfer-Encoding: chunked\r\nHost: a\r\nX-Mine: 1\r\n\r\n3\r\nabc\r\n0\r\n\r\n");
    printer.answer("HTTP/1.1 100 Continue\r\n\r\nHTTP/1.1 201 Made\r\nKeep-Alive: 5\r\nX-Yours: 2\r\nContent-");
    printer.answer("Length: 2\r\n\r\nok");
    EXPECT_EQ(client.take(),
              "HTTP/1.1 201 Made\r\nX-Yours: 2\r\nContent-Length: 2\r\nConnection: close\r\n\r\nok");
    EXPECT_TRUE(client.ended());
    EXPECT_EQ(printer.times_closed, 0) << "the printer's connection stays open";
}

TEST_F(Forwarding, EveryWayToEndAReplyWorksForOldAndNewClients) {
    const struct {
        const char* reply;
        bool close;
    } replies[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\nhello", false},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nhe\r\n3\r\nllo\r\n0\r\n\r\n", false},
        {"HTTP/1.0 200 OK\r\n\r\nhello", true},
    };
    for (const auto& test : replies) {
        Client client, old;
        client.send(request("/"));
        printer.answer(test.reply);
        if (test.close) printer.close();
        std::string reply = client.take();
        EXPECT_TRUE(reply.find("\r\n\r\nhello") != reply.npos || reply.find("llo\r\n0\r\n\r\n") != reply.npos)
            << reply;
        EXPECT_FALSE(client.ended());

        old.send("GET /printer/ HTTP/1.0\r\n\r\n");
        printer.answer(test.reply);
        if (test.close) {
            printer.open = false;
            ewsDistFinish(old.context(), 13);
            printer.close();
        }
        EXPECT_THAT(old.take(), EndsWith("\r\n\r\nhello"));
        EXPECT_TRUE(old.ended());
    }
}

TEST_F(Forwarding, RequestsTakeTurns) {
    Client first, second;
    first.send(request("/1"));
    second.send(request("/2"));
    EXPECT_THAT(printer.received, StartsWith("GET /1 "));
    EXPECT_EQ(printer.received.find("GET /2 "), std::string::npos);
    printer.answer("HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n1");
    EXPECT_THAT(first.take(), EndsWith("1"));
    EXPECT_THAT(printer.received, HasSubstr("GET /2 "));
    printer.answer("HTTP/1.1 200 OK\r\nContent-Length: 1\r\nConnection: close\r\n\r\n2");
    EXPECT_THAT(second.take(), EndsWith("2"));
    EXPECT_EQ(printer.times_closed, 1);
}

TEST_F(Forwarding, AnAbandonedReplyDoesNotReachTheNextClient) {
    Client first, second;
    first.send(request("/1"));
    second.send(request("/2"));
    printer.answer("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nsecret");
    first.close();
    EXPECT_EQ(printer.times_closed, 1);
    EXPECT_EQ(printer.times_opened, 2) << "the waiting request has it opened again";
    printer.answer("HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\n2");
    EXPECT_THAT(second.take(), EndsWith("\r\n\r\n2"));
}

TEST_F(Forwarding, ALostConnectionIsTriedOnceMoreIfThatDoesNoHarm) {
    Client client;
    client.send(request("/1"));
    printer.close(); // it was idle for too long
    EXPECT_EQ(printer.times_opened, 2);
    printer.close();
    EXPECT_EQ(statusOf(client.take()), 502);

    client.send("POST /printer/ HTTP/1.1\r\nHost: a\r\nContent-Length: 1\r\n\r\nx");
    int opened = printer.times_opened;
    printer.close();
    EXPECT_EQ(statusOf(client.take()), 502);
    EXPECT_EQ(printer.times_opened, opened) << "it may have been carried out";

    printer.broken = true;
    client.send(request("/2"));
    printer.answer("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
    EXPECT_EQ(statusOf(client.take()), 200);

    client.send(request("/3"));
    printer.answer("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf");
    printer.close();
    EXPECT_TRUE(client.ended()) << "half a reply must not look whole";
}

TEST_F(Forwarding, NonsenseFromTheServerIsNotPassedOn) {
    Client client;
    client.send(request("/"));
    printer.answer("SSH-2.0-printer\r\n\r\n");
    printer.answer("SSH-2.0-printer\r\n\r\n");
    EXPECT_EQ(statusOf(client.take()), 502);
}

TEST_F(Forwarding, SlowSidesHoldOnlyEachOtherUp) {
    Client client;
    client.record.reads = false;
    client.send(request("/"));
    printer.answer("HTTP/1.1 200 OK\r\nContent-Length: 100000\r\n\r\n");
    size_t sent = 0;
    while (!printer.stopped && sent < 100000)
        printer.answer(std::string(2500, 'x')), sent += 2500;
    EXPECT_LT(sent, 50000u);
    client.setReads(true);
    EXPECT_FALSE(printer.stopped);
    while (sent < 100000)
        printer.answer(std::string(2500, 'x')), sent += 2500;
    EXPECT_EQ(bodyOf(client.take()).size(), 100000u);

    printer.takes = 10;
    client.send("POST /printer/ HTTP/1.1\r\nHost: a\r\nContent-Length: 20\r\n\r\n01234567890123456789");
    EXPECT_EQ(ewsNetWantsInput(client.record.kit), 0);
    for (int i = 0; i < 20; ++i) {
        ewsSecondaryUnFlowControl(printer.handle);
        get("/style.css");
    }
    EXPECT_THAT(printer.received, EndsWith("\r\n\r\n01234567890123456789"));
}

TEST_F(Forwarding, RemovingTheServerAnswersItsRequests) {
    Client first, second;
    first.send(request("/1"));
    second.send(request("/2"));
    ewsSecondaryRemove(printer.handle);
    get("/style.css");
    EXPECT_EQ(statusOf(first.take()), 502);
    EXPECT_EQ(statusOf(second.take()), 502);
}
