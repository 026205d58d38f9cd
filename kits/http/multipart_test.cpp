#include "kits/http/multipart.h"

#include <gtest/gtest.h>

using namespace http;

namespace {

// Writes down what it gets. With `patience` it takes so many bytes at a time and then nothing until the next call.
struct Notes : MultipartReader::Receiver {
    size_t patience = SIZE_MAX, left = SIZE_MAX;
    std::string text;

    bool partBegins(const FormPart& part) override {
        text += "[" + part.name + (part.is_file ? "|" + part.file_name + "|" + part.type : "") + ":";
        return true;
    }
    size_t partData(std::string_view data) override {
        size_t taken = std::min(left, data.size());
        text += data.substr(0, taken);
        left -= taken;
        return taken;
    }
    bool partEnds() override {
        text += "]";
        return true;
    }
};

std::string read(const std::string& body, size_t piece, size_t patience = SIZE_MAX) {
    MultipartReader reader("XYZ");
    Notes notes;
    notes.patience = patience;
    for (size_t at = 0; at < body.size();) {
        notes.left = notes.patience;
        at += reader.take(std::string_view(body).substr(at, piece), notes);
    }
    for (int i = 0; i < 1000 && !reader.complete() && !reader.malformed(); ++i) {
        notes.left = notes.patience;
        reader.flush(notes);
    }
    return notes.text + (reader.malformed() ? "malformed" : reader.complete() ? "" : "incomplete");
}

const std::string form =
    "preamble\r\n--XYZ\r\nContent-Disposition: form-data; name=\"a\"\r\n\r\n1\r\n--XY\r\n--XYZ \r\n"
    "content-disposition: form-data; name=\"f\"; filename=\"C:\\dir\\x \\\"y\\\".pfx\"\r\n"
    "Content-Type: text/plain\r\n\r\nline\r\n\r\n\r\n--XYZ\r\n"
    "Content-Disposition: form-data; name=b\r\n\r\n\r\n--XYZ--\r\nepilogue";

} // namespace

TEST(Multipart, PartsAreTheSameHoweverTheBodyIsCut) {
    for (size_t piece = 1; piece <= form.size(); ++piece)
        ASSERT_EQ(read(form, piece), "[a:1\r\n--XY][f|x \"y\".pfx|text/plain:line\r\n\r\n][b:]") << piece;
}

TEST(Multipart, ASlowReceiverGetsEveryByteOnce) {
    std::string data(50000, '-'); // all of it could begin a boundary
    std::string body = "--XYZ\r\nContent-Disposition: form-data; name=\"a\"\r\n\r\n" + data + "\r\n--XYZ--";
    for (size_t patience : {100, 7777})
        EXPECT_EQ(read(body, 3000, patience), "[a:" + data + "]");
}

TEST(Multipart, BrokenBodiesAreKnown) {
    EXPECT_EQ(read("--XYZ\r\nContent-Disposition: form-data; name=\"a\"\r\n\r\n1", 10), "[a:incomplete");
    EXPECT_EQ(read("--XYZ\r\nNo: name\r\n\r\n1\r\n--XYZ--", 10), "malformed");
    EXPECT_EQ(read("--XYZjunk\r\n\r\n", 10), "malformed");
    EXPECT_EQ(read("--XYZ\r\n" + std::string(20000, 'h'), 1000), "malformed");
}

TEST(Multipart, AttachmentsNeedNoName) {
    MultipartReader reader("XYZ", MultipartReader::related);
    Notes notes;
    reader.take("--XYZ\r\n\r\nmessage\r\n--XYZ\r\nContent-ID: <1>\r\n\r\nfile\r\n--XYZ--", notes);
    EXPECT_TRUE(reader.complete());
    EXPECT_EQ(notes.text, "[:message][:file]");
}

TEST(Multipart, BoundaryComesFromTheContentType) {
    EXPECT_EQ(multipartBoundary("multipart/form-data; charset=x; Boundary=\"a b\""), "a b");
    EXPECT_EQ(multipartBoundary("multipart/form-data;boundary=abc"), "abc");
    EXPECT_EQ(multipartBoundary("multipart/mixed; boundary=abc"), "");
    EXPECT_EQ(multipartBoundary("multipart/form-data"), "");
    EXPECT_EQ(multipartBoundary("multipart/related; boundary=abc", "multipart/related"), "abc");
}
