#include "older_api/text_tools.h"

#include "platform/bounded_text.h"

#include <gtest/gtest.h>

namespace vireo {

TEST(TextTools, PutTextsTogether) {
    std::string text = "<a";
    appendquote(text, " name=", "x \"y\"");
    appendfmt(text, " %d%s>", 7, std::string(2000, '.').c_str());
    EXPECT_EQ(text, "<a name=\"x \"y\"\" 7" + std::string(2000, '.') + ">");
    replaceDoubleQuotes(text);
    EXPECT_EQ(text.substr(0, 16), "<a name='x 'y'' ");
}

TEST(BoundedText, IsCutWhereItsRoomEnds) {
    char buffer[8];
    BoundedText text(buffer, sizeof buffer);
    text.print("%s", "abcde").add("fghij").print("%d", 5);
    EXPECT_STREQ(buffer, "abcdefg");
    EXPECT_EQ(text.wanted(), 11u);
    EXPECT_TRUE(text.isCut());
    BoundedText nothing(nullptr, 0);
    EXPECT_EQ(nothing.add("abc").print("%d", 12).wanted(), 5u);
}

TEST(BoundedText, LinesEndWithAReturn) {
    constexpr struct {
        const char *text, *ended;
    } cases[] = {
        {"abc", "abc"}, {"a\nb", "a\r\nb"}, {"a\r\nb", "a\r\nb"}, {"\na\n\n", "\r\na\r\n\r\n"}, {"", ""}};
    for (const auto& [text, ended] : cases) {
        char buffer[20];
        BoundedText bounded(buffer, sizeof buffer);
        bounded.add(text).endLinesWithReturn();
        EXPECT_STREQ(buffer, ended);
    }
    char small[4];
    BoundedText full(small, sizeof small);
    full.add("\n\n\n").endLinesWithReturn();
    EXPECT_STREQ(small, "\r\n\r");
}

} // namespace vireo
