#include "datastore/lists.h"

#include "datastore/setting_facts.h"
#include "datastore/test_store.h"

#include <gmock/gmock.h>

#include <cstring>

namespace vireo {

namespace {

using testing::ElementsAre;

constexpr Setting<uint32_t> numbers{0x08770001}, numbers_count{0x08770002}, names_count{0x08770004};
constexpr Setting<std::string> names{0x18770003};

class Lists : public testing::Test {
protected:
    Lists() {
        start = std::make_unique<TestStart>(flash);
        TransactionManagerInit();
        static constexpr SettingFacts settings[] = {
            {.key = numbers, .count = 4, .counted_by = numbers_count},
            {.key = numbers_count},
            {.key = names, .size = 8, .count = 2, .counted_by = names_count},
            {.key = names_count}};
        EXPECT_EQ(keepSettings(settings), 0);
    }
    struct Change {
        int place;
        uint32_t number;
    };
    // What is there after one session
    static std::vector<uint32_t> after(std::initializer_list<Change> changes) {
        ConfigSession session(source_snmp | session_read_write);
        for (const Change& change : changes)
            EXPECT_EQ(session.set(numbers, change.number, change.place), 0);
        EXPECT_EQ(session.commit(), 0);
        std::vector<uint32_t> present;
        for (int i = 0; i < 4; ++i)
            present.push_back(numbers.get(i));
        while (!present.empty() && present.back() == 0)
            present.pop_back();
        EXPECT_EQ(numbers_count.get(), present.size());
        return present;
    }

    TestFlash flash;
    std::unique_ptr<TestStart> start;
};

TEST_F(Lists, ASessionNamesEachEntryByThePlaceThatItHadBefore) {
    EXPECT_THAT(after({{0, 10}, {1, 11}, {2, 12}, {3, 13}}), ElementsAre(10, 11, 12, 13));
    EXPECT_THAT(after({{0, 0}, {1, 0}, {3, 14}}), ElementsAre(12, 14));
    EXPECT_THAT(after({{3, 15}, {0, 0}}), ElementsAre(14, 15));
    EXPECT_THAT(after({{0, 15}}), ElementsAre(15)) << "none stands there twice";
    EXPECT_THAT(after({{0, 0}}), ElementsAre());
}

TEST_F(Lists, ANewEntryGoesBehindTheOthersAsTheSessionHasThem) {
    const auto add = [](SessionValues& session, const char* name) {
        return addToList(session, names, name, static_cast<int>(strlen(name)) + 1);
    };
    {
        ConfigSession session(source_telnet | session_read_write);
        EXPECT_EQ(add(session, "one"), 0);
        EXPECT_EQ(add(session, "ONE"), tm_known_already);
        EXPECT_EQ(add(session, "two"), 0);
        EXPECT_EQ(add(session, "three"), tm_list_is_full);
        EXPECT_EQ(session.word(names_count), 2u) << "for who reads on";
        EXPECT_EQ(clearList(session, names), 0);
        EXPECT_EQ(add(session, "three"), 0);
        EXPECT_EQ(session.commit(), 0);
    }
    EXPECT_EQ(names.get(0) + names.get(1), "three");
    EXPECT_EQ(names_count.get(), 1u);
}

TEST_F(Lists, TwoSessionsAtOnceUndoNothingOfEachOther) {
    after({{0, 10}, {1, 11}});
    const auto lease = [](std::initializer_list<Change> changes) {
        ConfigSession session(source_dhcp | session_read_write);
        for (const Change& change : changes)
            EXPECT_EQ(session.set(numbers, change.number, change.place), 0);
        EXPECT_EQ(session.commit(), 0);
    };
    ConfigSession telnet(source_telnet | session_read_write);
    const uint32_t typed = 12;
    EXPECT_EQ(addToList(telnet, numbers, &typed, sizeof typed), 0);
    EXPECT_EQ(telnet.set(numbers, 21, 1), 0);
    lease({{0, 0}, {2, 13}});
    EXPECT_EQ(telnet.commit(), 0);
    EXPECT_THAT(after({}), ElementsAre(21, 13, 12));

    ConfigSession too_late(source_telnet | session_read_write);
    EXPECT_EQ(too_late.set(numbers, 14, 3), 0);
    lease({{3, 15}});
    EXPECT_NE(too_late.commit(), 0);
    EXPECT_EQ(too_late.error(), tm_list_is_full);
    EXPECT_THAT(after({}), ElementsAre(21, 13, 12, 15));
}

} // namespace
} // namespace vireo
