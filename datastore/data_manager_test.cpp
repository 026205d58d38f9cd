#include "datastore/test_store.h"

#include "platform/errors.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

constexpr Key number = 0x08770001, always_notified = 0x48770002, text = 0x18770003, block = 0x10770004,
              address = 0x20770005, wide = 0x28770006, many = 0x18770007, saved = 0x88770008;

class DataManager : public testing::Test {
protected:
    TestFlash flash;
    TestStart start{flash};
    int changes = open(nm_device, open_read_only);

    void TearDown() override { close(changes); }
    void expectChange(Key key, uint32_t index, uint32_t value) {
        Notification change{};
        ASSERT_TRUE(nmRead(changes, &change));
        EXPECT_EQ(change.key, key);
        EXPECT_EQ(change.index, index);
        EXPECT_EQ(change.value, value);
        EXPECT_EQ(change.task, uint32_t(taskIdSelf()));
    }
    void expectNoChange() {
        Notification change{};
        EXPECT_FALSE(nmRead(changes, &change)) << "key " << std::hex << change.key;
    }
};

#define EXPECT_FAILS(call, error)                                                                              \
    do {                                                                                                       \
        errno = 0;                                                                                             \
        EXPECT_EQ(call, -1);                                                                                   \
        EXPECT_EQ(errno, error);                                                                               \
    } while (0)

} // namespace

TEST_F(DataManager, KeepsValuesOfEveryType) {
    const uint8_t bytes[4] = {192, 168, 1, 2};
    struct Record {
        uint32_t a, b;
    } record{1, 2}, read{};
    char buffer[20];
    uint32_t word;
    ASSERT_EQ(dmKeepUint32(number, 7), 0);
    ASSERT_EQ(dmKeepIpAddr(address, 0), 0);
    ASSERT_EQ(dmKeepString(text, nullptr, 16), 0);
    ASSERT_EQ(dmKeepStruct(block, &record, sizeof record), 0);
    ASSERT_EQ(dmKeepUniCode(wide, "\0a", 2, 16), 0);

    EXPECT_EQ(dmGetUint32D(number, 0), 7u);
    EXPECT_EQ(dmGetString(text, buffer, sizeof buffer), 1);
    EXPECT_EQ(dmGetStruct(block, &read), 8);
    EXPECT_EQ(read.b, 2u);
    EXPECT_EQ(dmGetUniCode(wide, buffer, sizeof buffer), 2);

    memcpy(&word, bytes, sizeof word);
    EXPECT_EQ(dmSetIpAddr(address, word), 0);
    EXPECT_EQ(dmSetUniCode(wide, "\0a\0b", 4), 0);
    EXPECT_EQ(dmSetString(text, "abcdefghijklmno"), 0);
    EXPECT_EQ(dmGetText(text), "abcdefghijklmno");
    EXPECT_EQ(dmGetUniCode(wide, nullptr, 0), 4);

    EXPECT_EQ(dmGetToString(address, buffer, 16), 0);
    EXPECT_STREQ(buffer, "192.168.1.2");
    EXPECT_EQ(dmSetFromString(number, "4294967295"), 0);
    EXPECT_EQ(dmGetToString(number, buffer, 11), 0);
    EXPECT_STREQ(buffer, "4294967295");
    EXPECT_EQ(dmSetFromString(address, "10.0.0.255"), 0);
    EXPECT_EQ(dmGetToString(address, buffer, 16), 0);
    EXPECT_STREQ(buffer, "10.0.0.255");
}

TEST_F(DataManager, RefusesAndChangesNothing) {
    char buffer[20];
    int count;
    const auto small = [](Key, const void* value) {
        return *static_cast<const uint32_t*>(value) < 10 ? 0 : -1;
    };
    ASSERT_EQ(dmKeepUint32(number, 7, small), 0);
    ASSERT_EQ(dmKeepString(text, "old", 16), 0);
    ASSERT_EQ(dmCreateUint32(always_notified, dmGetDefault, nullptr, nullptr, 1, &count), 0); // read-only

    EXPECT_FAILS(dmKeepUint32(number, 1), error_dm_key_exists);
    EXPECT_FAILS(dmKeepUint32(number + 0x100, 1, nullptr, 0), error_dm_no_instance);
    EXPECT_FAILS(dmKeepUint32(text, 1), error_dm_type);
    EXPECT_FAILS(dmKeepStruct(saved | type_struct, std::string(0x1001, 0).data(), 0x1001), error_dm_type);
    EXPECT_FAILS(dmKeepStruct(0x90770008, std::string(0x1001, 0).data(), 0x1001), error_dm_length);
    EXPECT_FAILS(dmSetUint32(number, 10), error_dm_refused);
    EXPECT_FAILS(dmValidateUint32(number, 10), error_dm_refused);
    EXPECT_FAILS(dmValidateString(text, ""), error_dm_no_validator);
    EXPECT_FAILS(dmSetUint32(number, 1, 1), error_dm_index);
    EXPECT_FAILS(dmSetUint32(number, 1, -1), error_dm_index);
    EXPECT_FAILS(dmSetUint32(number + 0x100, 1), error_dm_no_key);
    EXPECT_FAILS(dmSetUint32(always_notified, 1), error_dm_read_only);
    EXPECT_FAILS(dmSetString(text, "abcdefghijklmnop"), error_dm_length);
    EXPECT_FAILS(dmSetString(text, nullptr), error_dm_null_value);
    EXPECT_FAILS(dmSetString(number, "1"), error_dm_type);
    EXPECT_FAILS(dmGetString(text, buffer, 3), error_dm_length);
    EXPECT_FAILS(dmGetToString(number, buffer, 10), error_dm_length);
    EXPECT_FAILS(dmSetFromString(number, "x"), error_dm_argument);
    EXPECT_FAILS(dmSetFromString(number, "4294967296"), error_dm_argument);
    EXPECT_EQ(dmGetUint32D(number, 0), 7u);
    EXPECT_EQ(dmDestroy(number), 0);
    EXPECT_FAILS(dmDestroy(number), error_dm_no_key);
}

// Whoever reads a value may count on its length.
TEST_F(DataManager, StructuresAreWholeAndBlocksKnowTheirLength) {
    constexpr Key blob = 0x28770050;
    const uint32_t record[3] = {1, 2, 3};
    ASSERT_EQ(dmKeepStruct(block, record, sizeof record), 0);
    EXPECT_FAILS(dmSetStruct(block, record, 8), error_dm_length);
    EXPECT_FAILS(dmValidateStruct(block, record, 8), error_dm_length);

    const auto even = [](Key, const void*, int length) { return length % 2 ? -1 : 0; };
    ASSERT_EQ(dmKeepUniCode(blob, "ab", 2, 16, even), 0);
    EXPECT_GE(dmSetUniCode(blob, "abcd", 4), 0);
    EXPECT_FAILS(dmSetUniCode(blob, "abc", 3), error_dm_refused);
    EXPECT_EQ(dmValidateUniCode(blob, "abcdef", 6), 0);
    EXPECT_FAILS(dmValidateUniCode(blob, "abcde", 5), error_dm_refused);
}

TEST_F(DataManager, NotifiesChangesOnly) {
    nmAddFilter(changes, number);
    nmAddFilter(changes, always_notified);
    ASSERT_EQ(dmKeepUint32(number, 7), 0);
    ASSERT_EQ(dmKeepUint32(always_notified, 1), 0);
    expectChange(number, 0, 7);
    expectChange(always_notified, 0, 1);

    EXPECT_EQ(dmSetUint32(number, 7), 0);
    expectNoChange();
    EXPECT_EQ(dmSetUint32(always_notified, 1), 1);
    expectChange(always_notified, 0, 1);
    EXPECT_EQ(dmIncrement(number, -8), 1);
    expectChange(number, 0, 0);
    EXPECT_EQ(dmGetUint32D(number, 0), UINT32_MAX);
    EXPECT_EQ(dmIncrement(number, 0), 0);
    expectNoChange();
}

TEST_F(DataManager, CountsInTheLengthOfTheValue) {
    uint16_t short_number = 0xFFFF;
    ASSERT_EQ(dmKeepUniCode(wide, &short_number, 2, 4), 0);
    EXPECT_EQ(dmIncrement(wide, 1), 0);
    EXPECT_EQ(dmGetUniCode(wide, &short_number, 2), 2);
    EXPECT_EQ(short_number, 0);
    EXPECT_EQ(dmSetUniCode(wide, "abc", 3), 0);
    EXPECT_FAILS(dmIncrement(wide, 1), error_dm_increment);
}

TEST_F(DataManager, KeepsInstancesApart) {
    ASSERT_EQ(dmKeepString(many, "x", 8, nullptr, 3), 0);
    EXPECT_EQ(dmNumObjects(many), 3);
    EXPECT_EQ(dmSetString(many, "1234567", 1), 0);
    EXPECT_EQ(dmGetText(many, 0), "x");
    EXPECT_EQ(dmGetText(many, 1), "1234567");
    EXPECT_EQ(dmGetText(many, 2), "x");
    EXPECT_FAILS(dmSetString(many, "", 3), error_dm_index);
    int length;
    EXPECT_EQ(dmGetLength(many, &length, 1), 0);
    EXPECT_EQ(length, 8);
    EXPECT_FAILS(dmGetLength(many, &length, 3), error_dm_index);
}

TEST_F(DataManager, AKeysFunctionsMayUseTheStore) {
    static const auto set_both = [](void*, const void* value, Key, int, int) {
        return dmSetUint32(number, *static_cast<const uint32_t*>(value)) < 0 ? -1 : 0;
    };
    static const auto get_other = [](void*, void* buffer, Key, int, int) {
        return dmGetUint32(number, static_cast<uint32_t*>(buffer)) < 0 ? -1 : 0;
    };
    ASSERT_EQ(dmKeepUint32(number, 7), 0);
    ASSERT_EQ(dmCreateUint32(always_notified, get_other, set_both, nullptr, 8, nullptr), 0);
    EXPECT_EQ(dmGetUint32D(number, 0), 8u);
    EXPECT_EQ(dmSetUint32(always_notified, 9), 0);
    EXPECT_EQ(dmGetUint32D(always_notified, 0), 9u);
}

TEST_F(DataManager, OneTaskWaitsForAnother) {
    static const auto slow = [](void*, const void*, Key, int, int) { return taskDelay(50); };
    ASSERT_EQ(dmCreateUint32(number, nullptr, slow, nullptr, 0, nullptr), 0);
    ASSERT_EQ(dmKeepUint32(always_notified, 1), 0);
    const auto write = +[](int) { dmSetUint32(number, 1); };
    ASSERT_GE(taskSpawn("writer", 70, 0, 0, write, 0), 0);
    taskDelay(1); // now it holds the store
    const uint32_t before = tickGet();
    EXPECT_EQ(dmGetUint32D(always_notified, 0), 1u);
    EXPECT_GE(tickGet() - before, 45u);
}

TEST_F(DataManager, AnUrgentTaskLendsItsPriorityToTheOneThatItWaitsFor) {
    static const auto slow = [](void*, const void*, Key, int, int) { return taskDelay(50); };
    dmCreateUint32(number, nullptr, slow, nullptr, 0, nullptr);
    dmKeepUint32(always_notified, 1);
    const auto write = +[](Key key) {
        dmSetUint32(key, 1);
        taskDelay(100);
    };
    const auto priorityOf = [](TaskId task) {
        int priority = -1;
        taskPriorityGet(task, &priority);
        return priority;
    };
    const TaskId patient = taskSpawn("patient", 150, 0, 0, write, number);
    taskDelay(1);
    taskSpawn("urgent", 60, 0, 0, write, always_notified);
    taskDelay(1);
    EXPECT_EQ(priorityOf(patient), 60);
    taskDelay(60);
    EXPECT_EQ(priorityOf(patient), 150);
}

// A diagnostic page is made while the task that failed may hold the store.
TEST_F(DataManager, TheStoreCanBeTakenFromAStoppedTask) {
    static const auto stop = [](void*, const void* value, Key, int, int) {
        return *static_cast<const uint32_t*>(value) ? taskSuspend(0) : 0;
    };
    ASSERT_EQ(dmCreateUint32(number, nullptr, stop, nullptr, 0, nullptr), 0);
    ASSERT_EQ(dmKeepUint32(always_notified, 1), 0);
    const auto write = +[](int) { dmSetUint32(number, 1); };
    const TaskId stopped = taskSpawn("stopped", 70, 0, 0, write, 0);
    taskDelay(1);
    EXPECT_EQ(dmSemMGiveForce(), 0);
    EXPECT_EQ(dmGetUint32D(always_notified, 0), 1u);
    taskResume(stopped);
    taskDelay(1);
    EXPECT_EQ(dmSetUint32(always_notified, 2), 0);
}

TEST_F(DataManager, WritesABatch) {
    uint32_t one = 1, eleven = 11, two = 2;
    char buffer[16] = "new";
    DmList* list;
    int count;
    const auto small = [](Key, const void* value) {
        return *static_cast<const uint32_t*>(value) < 10 ? 0 : -1;
    };
    dmKeepUint32(number, 0);
    dmKeepUint32(always_notified, 0, small);
    dmKeepUint32(saved, 0);
    dmKeepString(text, "", 16);
    nmAddFilter(changes, groupKey(number));

    ASSERT_EQ(dmListCreate(&list), 0);
    EXPECT_EQ(dmListAddUint32(list, number, &one), 0);
    EXPECT_EQ(dmListAddUint32(list, always_notified, &eleven), 0);
    EXPECT_EQ(dmListAddUint32(list, saved, &two), 0);
    EXPECT_EQ(dmListAddString(list, text, buffer, sizeof buffer), 0);
    EXPECT_FAILS(dmListAddUint32(list, text, &two), error_dm_type);

    EXPECT_EQ(dmListSet(list, &count), -1);
    EXPECT_EQ(count, 1);
    EXPECT_EQ(dmGetUint32D(number, 0), 1u); // stays, unnotified
    EXPECT_EQ(dmGetUint32D(saved, 9), 0u);
    expectNoChange();

    eleven = 3;
    EXPECT_EQ(dmListSet(list, &count), 0);
    EXPECT_EQ(count, 4);
    expectChange(always_notified, 0, 3);
    expectChange(saved, 0, 2);
    expectChange(text, 0, 0);
    expectNoChange();
    EXPECT_EQ(dmGetString(text, nullptr, 0), 4);

    dmSetUint32(number, 100);
    dmDestroy(always_notified);
    EXPECT_EQ(dmListGet(list, &count), -1);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(one, 100u);
    EXPECT_EQ(dmListDestroy(list), 0);
    EXPECT_FAILS(dmListDestroy(list), error_dm_no_list);
    EXPECT_FAILS(dmListSet(list), error_dm_no_list);
}

TEST(DataManagerLife, NothingWorksBeforeItIsThere) {
    uint32_t value;
    EXPECT_FAILS(dmGetUint32(number, &value), error_dm_not_initialised);
    EXPECT_FAILS(dmKeepUint32(number, 1), error_dm_not_initialised);
    EXPECT_FAILS(dmSetFromString(number, "1"), error_dm_not_initialised);
    EXPECT_FAILS(dmShutdown(), error_dm_not_initialised);
}

} // namespace vireo
