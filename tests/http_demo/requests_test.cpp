// Requests of all kinds, and how they wait, fail and end.

#include "tests/http_demo/memory_host.h"

#include <gmock/gmock.h>

#include <thread>

using namespace demo;
using namespace http;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

namespace {

struct Requests : KitTest {};

// A file system that writes down how it is called, and waits where a test tells it to.
struct Notes {
    std::string calls, body;
    std::string wait_in;         // "put", "write", "get" or "read": the next such call suspends
    bool handle_at_once = false; // put and get give their handle even so
    int write_result = 0;        // other than 0: what write returns
    int file_system = 0;
} notes;

bool mustWait(EwsContext* context, const char* call) {
    notes.calls +=
        std::string(notes.calls.empty() ? "" : " ") + call + (ewsContextIsResuming(context) ? "*" : "");
    if (notes.wait_in != call) return false;
    notes.wait_in.clear();
    EXPECT_EQ(ewsSuspend(context), 0);
    return true;
}

const FileSystem noting = {
    .get = [](EwsContext* context, void*, const FileParameters*) -> intptr_t {
        return mustWait(context, "get") && !notes.handle_at_once ? 0 : 2;
    },
    .put = [](EwsContext* context, const FileParameters*) -> intptr_t {
        return mustWait(context, "put") && !notes.handle_at_once ? 0 : 1;
    },
    .read =
        [](EwsContext* context, intptr_t, uint8_t* buffer, uint32_t size) {
            if (mustWait(context, "read")) return 0;
            size_t count = notes.body.copy(reinterpret_cast<char*>(buffer), size);
            notes.body.erase(0, count);
            return static_cast<int>(count);
        },
    .write =
        [](EwsContext* context, intptr_t, const uint8_t* data, uint32_t length) {
            if (mustWait(context, "write")) return 0;
            if (notes.write_result) return notes.write_result;
            notes.body.append(reinterpret_cast<const char*>(data), length);
            return static_cast<int>(length);
        },
    .close =
        [](EwsContext* context, intptr_t handle, int aborting) {
            notes.calls += " close(" + std::to_string(aborting) + ")";
            if (handle == 1 && !aborting) ewsContextSendReply(context, "/notes");
            return 0;
        },
};

struct HookedFiles : KitTest {
    HookedFiles() {
        notes = {};
        notes.file_system = ewsFileSystemRegister(noting);
        ewsUrlHookRegisterPosition(
            [](EwsContext* context, const char* path) -> const char* {
                if (std::string_view(path) != "/notes") return nullptr;
                EXPECT_EQ(ewsContextSetFile(context, notes.file_system, {.name = path, .type = "text/notes"}),
                          0);
                return path;
            },
            1);
    }
};

const std::string post_notes = "POST /notes HTTP/1.1\r\nHost: card\r\nContent-Length: 10\r\n\r\n";

} // namespace

TEST_F(Requests, TheReplyIsTheSameHoweverTheRequestIsCut) {
    const std::string request =
        "POST /files/echo HTTP/1.1\r\nHost: card\r\nContent-Type: text/x\r\nTransfer-Encoding: "
        "chunked\r\n\r\n5\r\nhello\r\n6\r\n world\r\n0\r\n\r\nGET /style.css HTTP/1.1\r\nHost: card\r\n\r\n";
    const std::string whole = ask(request);
    EXPECT_THAT(whole, HasSubstr("Content-Type: text/x\r\n"));
    EXPECT_THAT(whole, HasSubstr("hello world"));
    EXPECT_THAT(whole, HasSubstr("font-family"));
    for (size_t piece = 1; piece < request.size(); ++piece)
        ASSERT_EQ(ask(request, piece), whole) << piece;
    Client client;
    client.send(request, 6, true); // TLS records come as several buffers
    EXPECT_EQ(client.take(), whole);
}

TEST_F(Requests, BadOnesGetTheirStatusAndTheConnectionEnds) {
    const struct {
        std::string request;
        int status;
    } cases[] = {
        {"nonsense\r\n\r\n", 400},
        {"GET /%zz HTTP/1.1\r\nHost: a\r\n\r\n", 400},
        {"GET /a\x01 HTTP/1.1\r\nHost: a\r\n\r\n", 400},
        {"GET / HTTP/1.1\r\nHost: a\r\nX: " + std::string(9000, 'x'), 431},
        {std::string(9000, 'x'), 431},
        {"GET / HTTP/3.0\r\nHost: a\r\n\r\n", 505},
        {"POST /files/echo HTTP/1.1\r\nHost: a\r\nTransfer-Encoding: chunked\r\n\r\nxyz\r\n", 400},
        {"POST /files/echo HTTP/1.1\r\nHost: a\r\nContent-Length: 4\r\nTransfer-Encoding: "
         "chunked\r\n\r\n0\r\n\r\n",
         400},
    };
    for (const auto& test : cases) {
        Client client;
        client.send(test.request);
        EXPECT_EQ(statusOf(client.take()), test.status) << test.request.substr(0, 60);
        EXPECT_TRUE(client.ended() || test.status == 400) << test.request.substr(0, 60);
    }
}

TEST_F(Requests, PathsCannotLeaveTheArchives) {
    for (const char* path :
         {"/../../etc/passwd", "/%2e%2e/%2e%2e/etc/passwd", "/..%2fetc/passwd", "/style.css%00.html", "//etc"})
        EXPECT_EQ(statusOf(get(path)), 404) << path;
    EXPECT_EQ(statusOf(get("/engl/../style.css")), 200);
}

TEST_F(Requests, TheProgramMayOfferAnotherDocument) {
    substitute = "/style.css";
    EXPECT_EQ(statusOf(get("/nowhere")), 200);
    substitute = "/neither";
    EXPECT_EQ(statusOf(get("/nowhere")), 404);
}

TEST_F(Requests, ConnectionsLiveAsLongAsBothSidesAgree) {
    const struct {
        const char* request;
        bool lives;
    } cases[] = {
        {"GET /style.css HTTP/1.1\r\nHost: a\r\n\r\n", true},
        {"GET /style.css HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n", false},
        {"GET /style.css HTTP/1.0\r\n\r\n", false},
        {"GET /style.css HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n", true},
        {"GET /files/echo HTTP/1.0\r\nConnection: Keep-Alive\r\n\r\n",
         false}, // length unknown: its end is the end
    };
    for (const auto& test : cases) {
        Client client;
        client.send(test.request);
        EXPECT_EQ(client.ended(), !test.lives) << test.request;
        EXPECT_EQ(client.record.cleanups, 1);
        std::string reply = client.take();
        EXPECT_EQ(reply.find("Connection: close") != reply.npos, !test.lives);
    }
}

TEST_F(Requests, HeadGetsTheHeadOnly) {
    for (const char* path : {"/style.css", "/", "/nowhere", "/files/big?1"}) {
        std::string head = ask("HEAD " + std::string(path) + " HTTP/1.1\r\nHost: a\r\n\r\n");
        EXPECT_THAT(head, EndsWith("\r\n\r\n"));
        EXPECT_THAT(head, HasSubstr("Content-Length: ")) << path;
    }
}

TEST_F(Requests, TheLoginComesBeforeTheBody) {
    Client client;
    client.send(
        "POST /settings.html/config HTTP/1.1\r\nHost: a\r\nExpect: 100-continue\r\nContent-Length: 7\r\n\r\n");
    std::string reply = client.take();
    EXPECT_THAT(reply, StartsWith("HTTP/1.1 401 "));
    EXPECT_THAT(reply, HasSubstr("WWW-Authenticate: Basic realm=\"Master\"\r\n"));
    EXPECT_TRUE(client.ended()) << "whether the body comes is not known";

    Client known;
    known.send("POST /settings.html/config HTTP/1.1\r\nHost: a\r\n" + login +
               "Expect: 100-continue\r\nContent-Length: 7\r\n\r\n");
    EXPECT_EQ(known.take(), "HTTP/1.1 100 Continue\r\n\r\n");
    known.send("Apply=1");
    EXPECT_EQ(statusOf(known.take()), 200);
}

TEST_F(Requests, RealmsAreProtectedUnlessSwitchedOff) {
    EXPECT_EQ(statusOf(get("/settings.html")), 401);
    EXPECT_EQ(statusOf(get("/settings.html", "Authorization: Basic YWRtaW46d3Jvbmc=\r\n")), 401);
    EXPECT_EQ(statusOf(get("/settings.html", "Authorization: Basic !!!\r\n")), 401);
    ewsAuthRealmDisable("Master");
    EXPECT_EQ(statusOf(get("/settings.html")), 200);
    ewsAuthRealmEnable("Master");
    EXPECT_EQ(statusOf(get("/settings.html")), 401);
    EXPECT_EQ(ewsAuthRealmEnable("Nobody"), -1);
}

TEST_F(Requests, OpenPagesKnowWhoHasSignedIn) {
    static int signed_in;
    ewsUrlHookRegisterPosition(
        [](EwsContext* context, const char*) -> const char* {
            signed_in = ewsContextIsAuthenticated(context);
            return nullptr;
        },
        1);
    EXPECT_EQ(statusOf(get("/", login)), 200);
    EXPECT_EQ(signed_in, 1);
    get("/");
    EXPECT_EQ(signed_in, 0);
    get("/", "Authorization: Basic YWRtaW46d3Jvbmc=\r\n");
    EXPECT_EQ(signed_in, 0);
}

TEST_F(Requests, OtherSitesCannotPostForms) {
    auto postFrom = [](const std::string& origin) {
        return statusOf(post("/settings.html/config", "Apply=1", login + "Origin: " + origin + "\r\n"));
    };
    EXPECT_EQ(postFrom("http://card"), 200);
    EXPECT_EQ(postFrom("https://CARD"), 200);
    for (const char* site :
         {"http://evil.example", "http://card.evil.example", "http://card:8080", "null", "card", ""})
        EXPECT_EQ(postFrom(site), 403) << site;
    ewsUrlHookRegisterPosition(
        [](EwsContext* context, const char*) -> const char* { return ewsContextTrustOrigin(context), nullptr; },
        1);
    EXPECT_EQ(postFrom("http://fleet.example"), 200);
}

TEST_F(Requests, ARefusedBodyIsReadOverUpToALimit) {
    Client client;
    client.send("POST /nowhere HTTP/1.1\r\nHost: a\r\nContent-Length: 6000\r\n\r\n" + std::string(6000, 'x') +
                "GET /style.css HTTP/1.1\r\nHost: a\r\n\r\n");
    std::string replies = client.take();
    EXPECT_EQ(statusOf(replies), 404);
    EXPECT_THAT(replies, HasSubstr("HTTP/1.1 200 OK"));

    Client liar;
    liar.send("POST /nowhere HTTP/1.1\r\nHost: a\r\nContent-Length: 100000000\r\n\r\n");
    EXPECT_THAT(liar.take(), HasSubstr("Connection: close"));
    EXPECT_FALSE(liar.ended()) << "closing now could lose the reply on its way";
    for (int i = 0; i < 15000 && !liar.ended(); ++i)
        liar.send(std::string(5000, 'x'));
    EXPECT_TRUE(liar.ended());
}

TEST_F(Requests, ASlowReaderTakesFewBuffersAndHoldsNobodyUp) {
    Client slow;
    slow.record.reads = false;
    slow.send("GET /files/big?1 HTTP/1.1\r\nHost: a\r\n\r\n");
    EXPECT_LE(buffersInUse(), 2u);
    EXPECT_EQ(statusOf(get("/style.css")), 200);
    slow.setReads(true);
    EXPECT_EQ(bodyOf(slow.take()).size(), 1u << 20);
}

TEST_F(Requests, WithoutBuffersOnlyTheRequestIsDropped) {
    Client slow[47], next; // one buffer of the 48 waits for each slow one
    for (Client& client : slow) {
        client.record.reads = false;
        client.send("GET /style.css HTTP/1.1\r\nHost: a\r\n\r\n");
    }
    next.send("GET /style.css HTTP/1.1\r\nHost: a\r\n\r\nG"); // the last letter keeps the last buffer
    EXPECT_TRUE(next.ended());
    slow[0].setReads(true);
    EXPECT_EQ(statusOf(slow[0].take()), 200);
}

// ---------------------------------------------------------------------------------------------------- URL hooks

TEST_F(Requests, HooksRunInOrderAndTheFirstAnswerCounts) {
    static std::string order;
    order.clear();
    int last = ewsUrlHookRegisterPosition(
        [](EwsContext*, const char*) -> const char* { return order += "c", nullptr; }, 2);
    ewsUrlHookRegisterPosition([](EwsContext*, const char*) -> const char* { return order += "a", nullptr; },
                               1);
    ewsUrlHookRegisterPosition(
        [](EwsContext* context, const char* path) -> const char* {
            order += "b";
            std::string_view url = path;
            if (url == "/drop") ewsContextSetAbort(context);
            if (url == "/busy") ewsContextSendError(context, ews_http_status_503);
            if (url == "/own") ewsContextSendError(context, ews_http_status_411, "\r\n411 Length Required\r\n");
            return url == "/other" ? "/style.css" : nullptr;
        },
        1);
    EXPECT_EQ(statusOf(get("/style.css")), 200);
    EXPECT_EQ(order, "abc");
    EXPECT_EQ(statusOf(post("/other", "x")), 200) << "a hook's document answers any method";
    EXPECT_EQ(order, "abcab");
    EXPECT_EQ(statusOf(get("/busy")), 503);
    EXPECT_EQ(bodyOf(get("/own")), "\r\n411 Length Required\r\n");
    Client client;
    client.send("GET /drop HTTP/1.1\r\nHost: a\r\n\r\n");
    EXPECT_EQ(client.take(), "");
    EXPECT_TRUE(client.ended());
    ewsUrlHookRemove(last);
    order.clear();
    get("/style.css");
    EXPECT_EQ(order, "ab");
}

TEST_F(Requests, TheContextTellsWhatTheClientSent) {
    static std::string told;
    ewsUrlHookRegisterPosition(
        [](EwsContext* context, const char* path) -> const char* {
            char buffer[256], small[4];
            auto text = [](const char* value) { return std::string(value ? value : "-") + "|"; };
            told = text(path) + text(ewsCGIContentType(context, buffer, sizeof buffer));
            told += text(ewsCGIQueryString(context, buffer, sizeof buffer));
            told += text(ewsCGIQueryStringEscaped(context, small, sizeof small));
            told += text(ewsContextHost(context)) + text(ewsContextUserAgent(context));
            told += text(ewsContextCookieValue(context, "wizardid")) +
                    text(ewsContextCookieValue(context, "izardid"));
            told += text(ewsCGIContentEncoding(context)) + std::to_string(ewsContextContentLength(context));
            return nullptr;
        },
        0);
    get("//a/../b?x=%31+2&y", "User-Agent: me/1\r\nCookie: Lang=4; wizardid=17=a; x\r\n");
    EXPECT_EQ(told, "/b|-|x=1 2&y|x=%|card|me/1|17=a|-|-|-1");
    ask("POST / HTTP/1.1\r\nHost: a\r\nContent-Type: text/xml; charset=x\r\nTransfer-Encoding: "
        "chunked\r\n\r\n0\r\n\r\n");
    EXPECT_EQ(told, "/|text/xml; charset=x|-|-|a|-|-|-|chunked|-1");
}

// ------------------------------------------------------------------------------------------------- hooked files

TEST_F(HookedFiles, CallbacksComeInOrder) {
    Client client;
    client.send(post_notes + "01234");
    client.send("56789");
    EXPECT_EQ(notes.calls, "put write write close(0) get read read close(0)");
    std::string reply = client.take();
    EXPECT_THAT(reply, HasSubstr("Content-Type: text/notes\r\n"));
    EXPECT_THAT(reply, EndsWith("\r\n\r\n000a\r\n0123456789\r\n0\r\n\r\n"));
    notes.calls.clear();
    client.send("HEAD /notes HTTP/1.1\r\nHost: a\r\n\r\n");
    EXPECT_EQ(notes.calls, "get close(0)");
}

TEST_F(HookedFiles, ASuspendedRequestWaitsWhereverItIs) {
    const struct {
        const char* call;
        bool handle_at_once;
        const char* calls;
    } cases[] = {
        {"put", false, "put put* write close(0) get read read close(0)"},
        {"put", true, "put write* close(0) get read read close(0)"},
        {"write", false, "put write write* close(0) get read read close(0)"},
        {"get", false, "put write close(0) get get* read read close(0)"},
        {"get", true, "put write close(0) get read* read close(0)"},
        {"read", false, "put write close(0) get read read* read close(0)"},
    };
    for (const auto& test : cases) {
        notes.calls.clear();
        notes.wait_in = test.call;
        notes.handle_at_once = test.handle_at_once;
        Client client;
        client.send(post_notes + "0123456789");
        EXPECT_EQ(ewsNetWantsInput(client.record.kit),
                  std::string_view("put write").find(test.call) == std::string_view::npos)
            << "its body must stay in the socket";
        EXPECT_EQ(ewsNetAwaitsClient(client.record.kit), 0);
        EXPECT_EQ(statusOf(get("/style.css")), 200) << "others go on";
        std::thread([&] { ewsResume(client.context()); }).join(); // from another task
        EXPECT_GT(wakeups, 0);
        client.send("\r\n"); // a round of the loop
        EXPECT_EQ(notes.calls, test.calls);
        EXPECT_EQ(statusOf(client.take()), 200);
        EXPECT_EQ(ewsNetAwaitsClient(client.record.kit), 1);
    }
}

TEST_F(HookedFiles, FailuresCloseTheFileAndAreSaid) {
    notes.write_result = -1;
    EXPECT_EQ(statusOf(ask(post_notes + "0123456789")), 500);
    EXPECT_EQ(notes.calls, "put write close(1)");

    notes = {.wait_in = "write", .file_system = notes.file_system};
    Client client;
    client.send(post_notes + "01234");
    ewsResume(client.context(), 1);
    client.send("56789");
    EXPECT_EQ(statusOf(client.take()), 500);
    EXPECT_EQ(notes.calls, "put write close(1)");

    notes = {.wait_in = "get", .handle_at_once = true, .file_system = notes.file_system};
    client.send("GET /notes HTTP/1.1\r\nHost: a\r\n\r\n");
    ewsResume(client.context(), 1);
    client.send("\r\n");
    EXPECT_EQ(statusOf(client.take()), 500);
    EXPECT_EQ(notes.calls, "get close(1)");
}

TEST_F(HookedFiles, AClientThatLeavesEndsTheTransferOnce) {
    for (const char* call : {"none", "write", "get"}) {
        notes = {.wait_in = call, .file_system = notes.file_system};
        Client client;
        client.send(post_notes + (std::string_view(call) == "get" ? "0123456789" : "01234"));
        EwsContext* context = client.context();
        client.close();
        EXPECT_THAT(notes.calls, EndsWith(std::string_view(call) == "get" ? "close(0) get" : "close(1)"));
        EXPECT_EQ(client.record.ends, 1);
        ewsResume(context); // too late, and harmless
        get("/style.css");
    }
}

TEST_F(HookedFiles, AFileNameMakesADownload) {
    ewsUrlHookRegisterPosition(
        [](EwsContext* context, const char*) -> const char* {
            ewsContextSetFile(context, notes.file_system, {.name = "a\"b.cer", .type = "x/y", .length = 3});
            return nullptr;
        },
        0);
    notes.body = "abc";
    std::string reply = get("/any");
    EXPECT_THAT(reply, HasSubstr("Content-Disposition: attachment; filename=\"a\\\"b.cer\"\r\n"));
    EXPECT_THAT(reply, EndsWith("\r\n\r\nabc"));
    notes.body = "ab"; // less than it promises
    Client client;
    client.send("GET /any HTTP/1.1\r\nHost: a\r\n\r\n");
    EXPECT_TRUE(client.ended());
}
