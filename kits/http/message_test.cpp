#include "kits/http/message.h"

#include <gtest/gtest.h>

using namespace http;

TEST(RequestHead, ReadsWhatAClientSends) {
    RequestHead head;
    ASSERT_EQ(head.parse("POST http://host:80/a/b?c=d?e HTTP/1.1\r\nhost:  card:80 \r\nX-Empty:\r\nAccept: a,  "
                         "Chunked ,b\r\n"
                         "Content-Length: 42\r\n\r\n"),
              0);
    EXPECT_EQ(head.method, "POST");
    EXPECT_EQ(head.path, "/a/b");
    EXPECT_EQ(head.query, "c=d?e");
    EXPECT_STREQ(head.value("HOST"), "card:80");
    EXPECT_STREQ(head.value("x-empty"), "");
    EXPECT_EQ(head.value("absent"), nullptr);
    EXPECT_TRUE(head.lists("accept", "chunked"));
    EXPECT_FALSE(head.lists("accept", "chunk"));
    EXPECT_EQ(head.framing.size, 42u);
}

TEST(RequestHead, RefusesWhatCanBeReadInTwoWays) {
    const std::string get = "GET / HTTP/1.1\r\nHost: a\r\n", post = "POST / HTTP/1.1\r\nHost: a\r\n";
    const struct {
        std::string head;
        int status;
    } cases[] = {
        {"GET / HTTP/1.0\n", 0}, // typed by hand
        {"GET /\r\n", 400},
        {"GET  / HTTP/1.1\r\nHost: a\r\n", 400},
        {"GET / x HTTP/1.1\r\nHost: a\r\n", 400},
        {"G(T / HTTP/1.1\r\nHost: a\r\n", 400},
        {"GET / HTTP/2.0\r\nHost: a\r\n", 505},
        {"GET / HTTP/1.1\r\n", 400}, // no host
        {get + "Host: b\r\n", 400},
        {"GET / HTTP/1.1\r\nHost: a/b\r\n", 400},
        {get + "Name : x\r\n", 400},
        {get + " folded\r\n", 400},
        {get + "Name: a\rb\r\n", 400},
        {get + "no colon\r\n", 400},
        {post + "Content-Length: 5\r\nContent-Length: 6\r\n", 400},
        {post + "Content-Length: 5\r\nTransfer-Encoding: chunked\r\n", 400},
        {post + "Content-Length: +5\r\n", 400},
        {post + "Content-Length: 5, 5\r\n", 400},
        {post + "Content-Length: 99999999999999999999\r\n", 400},
        {post + "Transfer-Encoding: gzip, chunked\r\n", 501},
        {post + "Transfer-Encoding: chunked\r\nTransfer-Encoding: chunked\r\n", 400},
        {"POST / HTTP/1.0\r\nTransfer-Encoding: chunked\r\n", 400},
        {post + "Transfer-Encoding: Chunked\r\n", 0},
    };
    for (const auto& test : cases) {
        RequestHead head;
        EXPECT_EQ(head.parse(test.head + "\r\n"), test.status) << test.head;
    }
}

TEST(RequestHead, EndIsFoundHoweverItArrives) {
    const std::string text = "GET / HTTP/1.1\r\nHost: a\r\n\r\nbody";
    for (size_t cut = 1; cut < text.size(); ++cut) {
        size_t end = findHeadEnd(text.substr(0, cut));
        if (end == 0) end = findHeadEnd(text, cut);
        EXPECT_EQ(end, text.size() - 4) << cut;
    }
}

namespace {

struct ReadBody {
    std::string text;
    size_t used = 0;
    bool complete, malformed;
};

// Feeds the input in pieces.
ReadBody readBody(Framing framing, std::string_view input, size_t piece) {
    BodyReader reader(framing);
    ReadBody read{};
    while (!reader.complete() && !reader.malformed() && read.used < input.size()) {
        std::string_view part = input.substr(read.used, piece);
        size_t skipped = reader.skipFraming(part);
        part.remove_prefix(skipped);
        part = part.substr(0, reader.ahead());
        read.text += part;
        reader.took(part.size());
        read.used += skipped + part.size();
    }
    read.complete = reader.complete();
    read.malformed = reader.malformed();
    return read;
}

} // namespace

TEST(BodyReader, ChunksCanBeCutAnywhere) {
    const std::string body = "5;name=value\r\nhello\r\n1 \r\n,\r\n00A\r\n0123456789\r\n0\r\nTrailer: x\r\n\r\n";
    for (size_t piece = 1; piece < 40; ++piece) {
        ReadBody read = readBody({Framing::chunked}, body + "GET /", piece);
        EXPECT_TRUE(read.complete);
        EXPECT_EQ(read.text, "hello,0123456789");
        EXPECT_EQ(read.used, body.size()) << "the next request must stay";
    }
}

TEST(BodyReader, RefusesBrokenChunks) {
    for (const char* body : {"x\r\n", "\r\n", "5\nhello", "5\r\nhelloo\r\n", "5\r\nhello\n", "-1\r\n",
                             "1234567890123456\r\n", "0x5\r\n", "5;a\nb\r\n"})
        EXPECT_TRUE(readBody({Framing::chunked}, body, 3).malformed) << body;
}

TEST(BodyReader, EndlessExtensionsAndTrailersAreRefused) {
    EXPECT_TRUE(readBody({Framing::chunked}, "1;" + std::string(20000, 'x'), 1000).malformed);
    std::string trailers = "0\r\n";
    for (int i = 0; i < 2000; ++i)
        trailers += "Trailer: x\r\n";
    EXPECT_TRUE(readBody({Framing::chunked}, trailers, 1000).malformed);
}

TEST(ReplyHead, KnowsWhereTheBodyEnds) {
    const struct {
        const char* head;
        bool to_head;
        Framing::Kind kind;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n", false, Framing::length},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n", true, Framing::none},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n", false, Framing::chunked},
        {"HTTP/1.0 200\r\n\r\n", false, Framing::until_close},
        {"HTTP/1.1 304 Not Modified\r\nContent-Length: 3\r\n\r\n", false, Framing::none},
    };
    for (const auto& test : cases) {
        ReplyHead head;
        ASSERT_TRUE(head.parse(test.head, test.to_head)) << test.head;
        EXPECT_EQ(head.framing.kind, test.kind) << test.head;
    }
    ReplyHead head;
    EXPECT_FALSE(head.parse("HTTP/1.1 20 OK\r\n\r\n", false));
    EXPECT_FALSE(head.parse("SSH-2.0-server\r\n\r\n", false));
}

TEST(Date, AllThreeFormsGiveTheSameTime) {
    EXPECT_EQ(parseDate("Sun, 06 Nov 1994 08:49:37 GMT"), 784111777);
    EXPECT_EQ(parseDate("Sunday, 06-Nov-94 08:49:37 GMT"), 784111777);
    EXPECT_EQ(parseDate("Sun Nov  6 08:49:37 1994"), 784111777);
    EXPECT_EQ(parseDate("Thu, 29 Feb 2024 00:00:00 GMT"), 1709164800);
    for (const char* wrong : {"", "yesterday", "Sun, 06 Nov 1994", "Sun, 40 Nov 1994 08:49:37 GMT",
                              "Sun, 06 Foo 1994 08:49:37 GMT"})
        EXPECT_FALSE(parseDate(wrong)) << wrong;
}
