/*
 * Takes the registry through one life in a single test: refused before start-up, then filled,
 * listed, started by routine and by key, and read until empty. The steps build on each other, so
 * their order matters.
 */
#include "datastore/log/self_tests.h"

#include "datastore/test_store.h"

#include <gtest/gtest.h>

namespace vireo {

static void talk() {
    moduleTestLog("talker", "%s\n", "one");
    moduleTestLog("talker", "%s", std::string(400, 'x').c_str());
}

TEST(SelfTests, RunByNameAndAreHeard) {
    TestFlash flash;
    TestStart start{flash};
    constexpr Key key = 0x08770001;
    // Holds only while nothing in this process has called vireo_modtestinit yet, as the queue is
    // never taken away again.
    EXPECT_EQ(moduleTestRegister("early", talk), module_test_refused);
    ASSERT_EQ(vireo_modtestinit(), 0);
    dmKeepUint32(key, 0);
    EXPECT_EQ(moduleTestRegister("talker", talk), 0);
    EXPECT_EQ(moduleTestRegister("talker", talk), module_test_refused);
    EXPECT_EQ(moduleTestRegister(nullptr, talk), module_test_refused);
    EXPECT_EQ(moduleTestRegister("only a name", nullptr), 0);
    EXPECT_EQ(moduleTestRegister("a name of 20 letters", nullptr, key), 0);

    std::string names;
    char name[18];
    for (bool first = true; moduleTestInfo(first, name); first = false)
        names += std::string(name) + ";";
    // The entry with neither routine nor key is passed over, and the long name ends after 17
    // characters.
    EXPECT_EQ(names, "Module Test Asset;talker;a name of 20 lett;");

    char text[module_test_message];
    moduleTestLog("talker", "nobody listens");
    moduleTestStart("unknown,talker");
    EXPECT_EQ(moduleTestRead(text, sizeof text), 0);
    moduleTestStart("talker,1");
    // The size is checked before the queue is touched, so the heading is still there for the next
    // read.
    EXPECT_EQ(moduleTestRead(text, sizeof text - 1), -1);
    EXPECT_GT(moduleTestRead(text, sizeof text), 0);
    EXPECT_STREQ(text, "ModuleTest for talker\n<BR><HR>\n<PRE>");
    EXPECT_EQ(moduleTestRead(text, sizeof text), 4);
    EXPECT_STREQ(text, "one");
    // Of the 400 letters 299 are kept, plus the terminator.
    EXPECT_EQ(moduleTestRead(text, sizeof text), 300);
    EXPECT_EQ(moduleTestRead(text, sizeof text), 0);

    moduleTestStart("a name of 20 letters");
    EXPECT_EQ(dmGetUint32D(key, 0), 1u);
}

} // namespace vireo
