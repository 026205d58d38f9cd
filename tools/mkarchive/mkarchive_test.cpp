#include "kits/http/documents.h"
#include "tools/mkarchive/archive_model.h"
#include "tools/mkarchive/phrases.h"

#include <gmock/gmock.h>

#include <random>

using namespace mkarchive;
using testing::HasSubstr;

namespace {

Archive emptyArchive() {
    Archive archive;
    archive.name = "test";
    archive.space = "test";
    archive.options = {"AUTO", "FULL"};
    return archive;
}

std::string errorOf(const std::string& source) {
    Archive archive = emptyArchive();
    try {
        compilePage(archive, {.path = "/x.htm", .mime = "text/html"}, source, "x.htm");
    } catch (const Error& error) {
        return error.what();
    }
    return "none";
}

} // namespace

TEST(PageCompiler, MistakesAreNamedWithTheirLine) {
    const std::string form = "<form data-form=\"F\">\n";
    const struct {
        std::string source;
        const char* error;
    } cases[] = {
        {"\n\n{{fi x}}", "x.htm:3: unknown directive {{fi x}}"},
        {"{{if x}}", "x.htm:1: this block has no {{end}}"},
        {"{{end}}", "x.htm:1: {{end}} without a block"},
        {"{{else}}", "{{else}} without {{if}}"},
        {"{{=x", "{{ without }}"},
        {"{{t 5}}", "names no function"},
        {"{{repeat r 3}}{{end}}", "belongs in a form"},
        {form, "this form has no end"},
        {form + "<input name=\"a b\"></form>", "x.htm:2: a field's name must be a C++ name"},
        {form + "<input name=\"a\">\n<input name=\"a\"></form>", "x.htm:3: the form has a field \"a\" already"},
        {form + "<input type=radio name=a value=HALF></form>", "\"HALF\" is not among the options"},
        {form + "<input name=a value=\"&copy;\"></form>", "must be plain"},
        {form + "</form>" + form + "</form>", "form F exists already"},
        {form + "</form><form data-form=\"G\"></form>", "needs a data-target"},
        {form + "<select name=a data-value=date></select></form>", "data-value is"},
    };
    for (const auto& test : cases)
        EXPECT_THAT(errorOf(test.source), HasSubstr(test.error)) << test.source;
}

TEST(PageCompiler, WhatIsNoDirectiveStaysAsItIs) {
    const std::string source =
        "<!-- <form data-form=\"no\"> --><p class='a' \n id=b>1 < 2 & <b/>\r\n<script>if (a<b) "
        "f(\"<form data-form='x'>\");</script><INPUT name=x value=\"&copy;\"></p";
    Archive archive = emptyArchive();
    compilePage(archive, {.path = "/x.htm", .mime = "text/html"}, source, "x.htm");
    EXPECT_EQ(archive.documents[0].content, source);
    EXPECT_TRUE(archive.documents[0].fragments.empty());
}

TEST(Phrases, TextsComeBackAndAreSmaller) {
    static constexpr const char* words[] = {
        "<td class=\"label\">", "</td>\n", "printer", "network ", "address", "<tr>"};
    std::mt19937 random(1);
    std::vector<std::string> texts(8);
    for (std::string& text : texts)
        while (text.size() < 30000)
            text += random() % 8 ? words[random() % std::size(words)] : std::to_string(random());
    texts.push_back("aaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaaa");
    texts.push_back("");
    Phrases phrases(texts);
    const std::string dictionary = phrases.dictionary();
    for (const std::string& text : texts) {
        std::string packed = phrases.compress(text), back;
        ASSERT_TRUE(http::expandPhrases(reinterpret_cast<const uint8_t*>(dictionary.data()), packed,
                                        text.size(), back));
        EXPECT_EQ(back, text);
        EXPECT_LE(packed.size(), text.size() / 2);
    }
}
