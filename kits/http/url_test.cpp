#include "kits/http/url.h"

#include <gtest/gtest.h>

using namespace http;

TEST(Url, PathsTakeTheirNormalForm) {
    const struct {
        const char* path;
        const char* normal; // null: refused
    } cases[] = {
        {"/", "/"},
        {"/a/b.htm", "/a/b.htm"},
        {"/a/", "/a/"},
        {"//a///b", "/a/b"},
        {"/a/./b/../c", "/a/c"},
        {"/a/b/..", "/a/"},
        {"/../../etc/passwd", "/etc/passwd"},
        {"/%2e%2E/%61.htm", "/a.htm"},
        {"/a%2fb", "/a%2Fb"}, // an encoded slash is no separator
        {"/a%00b", "/a%00b"}, // stays encoded, and so matches nothing
        {"/<x>", "/<x>"},     // for the hooks to see
        {"/\xC3\xBC", "/%C3%BC"},
        {"a", nullptr},
        {"", nullptr},
        {"/%4", nullptr},
        {"/%zz", nullptr},
        {"/a\tb", nullptr},
        {"/a\x7F", nullptr},
    };
    for (const auto& test : cases) {
        EXPECT_EQ(normalisePath(test.path).value_or("refused"), test.normal ? test.normal : "refused")
            << test.path;
    }
}

TEST(Url, FormTextIsDecodedOnce) {
    EXPECT_EQ(formDecode("a+b%2Bc%26%3d%25"), "a b+c&=%");
    EXPECT_EQ(formDecode("100%"), "100%");
    EXPECT_EQ(percentDecode("a+b%20c"), "a+b c");
}

TEST(Url, HeaderTextCannotBreakItsLine) {
    EXPECT_EQ(encodeForHeader("/a b?x=%20\r\nSet-Cookie: c"), "/a%20b?x=%20%0D%0ASet-Cookie:%20c");
}
