#include "datastore/saved_keys.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

const std::vector<SavedKey> some_keys = {
    {0x88110001, {std::string("\x01\x02\x03\x04", 4)}},
    {0x98110002, {"first", "", std::string(300, 'x')}},
    {0x90110003, {std::string(0x1000, '\0')}},
};

std::string imageOf(const std::vector<SavedKey>& keys, int capacity = 0xBB70) {
    KeyImage image(capacity);
    for (const SavedKey& key : keys)
        image.append(key.key, key.values);
    EXPECT_TRUE(image.complete());
    return image.finish();
}

void expectFirst(const ParsedKeys& parsed, size_t count) {
    ASSERT_EQ(parsed.keys.size(), count);
    for (size_t i = 0; i < count; ++i) {
        EXPECT_EQ(parsed.keys[i].key, some_keys[i].key);
        EXPECT_EQ(parsed.keys[i].values, some_keys[i].values);
    }
}

} // namespace

TEST(SavedKeys, ReadsWhatWasWritten) {
    const ParsedKeys parsed = parseDecryptedKeys(imageOf(some_keys));
    EXPECT_FALSE(parsed.damaged);
    expectFirst(parsed, 3);
}

TEST(SavedKeys, HasTheStoredLayout) {
    const std::string image = imageOf({{0x98110002, {std::string("ab\0", 3)}}}, 20);
    const unsigned char expected[20] = {0x10, 13, 0, 0x02, 0x00, 0x11, 0x98, 1, 3, 0, 'a', 'b', 0};
    EXPECT_EQ(image, std::string(reinterpret_cast<const char*>(expected), 20));
}

TEST(SavedKeys, KeepsTheRecordsBeforeADamage) {
    const std::string image = imageOf(some_keys);
    const std::string first = imageOf({some_keys[0]});
    const size_t second_record = uint8_t(first[1]);

    std::string too_long = image; // a value of 0x1001 bytes
    too_long[second_record + 5] = 0x01;
    too_long[second_record + 6] = 0x10;
    std::string not_persistent = image;
    not_persistent[second_record + 3] = 0x18;
    std::string no_instance = image;
    no_instance[second_record + 4] = 0;

    for (const std::string& damaged :
         {too_long, not_persistent, no_instance, image.substr(0, second_record + 8)}) {
        const ParsedKeys parsed = parseKeys(damaged);
        EXPECT_TRUE(parsed.damaged);
        expectFirst(parsed, 1);
        EXPECT_TRUE(parseDecryptedKeys(damaged).keys.empty());
    }
}

TEST(SavedKeys, AcceptsNoKeysAndRefusesNoHeader) {
    EXPECT_FALSE(parseKeys(std::string("\x10\x03\x00", 3)).damaged);
    EXPECT_TRUE(parseKeys(std::string("\x10\x03", 2)).damaged);
    EXPECT_TRUE(parseKeys(std::string("\x10\x02\x00", 3)).damaged);
}

TEST(SavedKeys, ADecryptedImageMustEndInZeros) {
    std::string image = imageOf(some_keys);
    image.back() = 1;
    EXPECT_TRUE(parseDecryptedKeys(image).damaged);
    EXPECT_TRUE(parseDecryptedKeys(image).keys.empty());
}

TEST(SavedKeys, SaysWhatFindsNoRoom) {
    KeyImage image(3 + 5 + 2 + 4);
    image.append(0x88110001, {"1234"});
    EXPECT_TRUE(image.complete());
    image.append(0x88110002, {"1234"});
    EXPECT_FALSE(image.complete());
    EXPECT_EQ(image.wanted(), 3 + 2 * 11);
}

} // namespace vireo
