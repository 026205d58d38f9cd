#include "board/card/options.h"

#include <gtest/gtest.h>
#include <vector>

using card::Options;

static std::string parse(std::vector<const char*> words, Options& options) {
    words.insert(words.begin(), "program");
    return card::parseOptions(static_cast<int>(words.size()), words.data(), options);
}

TEST(Options, TakeValuesAsTheNextWordOrAfterAnEqualsSign) {
    Options options;
    EXPECT_EQ(parse({"--state", "a", "--printed=b c", "--wire", "tap:vireo0", "--card=umac", "--clock", "x2.5",
                     "--console"},
                    options),
              "");
    EXPECT_EQ(options.state, "a");
    EXPECT_EQ(options.printed, "b c");
    EXPECT_EQ(options.wire, "tap:vireo0");
    EXPECT_EQ(options.controller, Options::Controller::umac);
    EXPECT_EQ(options.speed, 2.5);
    EXPECT_TRUE(options.console);
}

TEST(Options, SayWhichWordIsWrong) {
    const std::vector<const char*> wrong[] = {{"--state"},           {"--state", ""},    {"--clock", "fast"},
                                              {"--clock", "x0"},     {"--clock", "x"},   {"--clock", "x-1"},
                                              {"--clock", "xnan"},   {"--wire", "tap:"}, {"--wire", "wifi"},
                                              {"--card", "rtl8139"}, {"--console=yes"},  {"state"}};
    for (const auto& words : wrong) {
        Options options;
        const std::string problem = parse(words, options);
        EXPECT_TRUE(problem.starts_with(words[0])) << words[0] << ": " << problem;
    }
}
