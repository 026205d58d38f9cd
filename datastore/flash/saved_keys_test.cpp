#include "datastore/flash/saved_keys.h"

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
        EXPECT_TRUE(image.append(key.key, key.values));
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
    const std::string image = imageOf({{0x98110002, {std::string("ab\0", 3)}}}, 60);
    const unsigned char expected[] = {0x10, 13, 0, 0x02, 0x00, 0x11, 0x98, 1, 3, 0, 'a', 'b', 0};
    EXPECT_EQ(image.substr(0, 13), std::string(reinterpret_cast<const char*>(expected), 13));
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
    }
}

// One wrong bit in an encrypted file spoils 16 bytes, and a bit of the next 16.
TEST(SavedKeys, ADamageCostsTheRecordsThatItHits) {
    std::vector<SavedKey> keys;
    for (uint32_t i = 0; i < 400; ++i)
        keys.push_back(i % 7 ? SavedKey{0x88110000 + i, {std::string("\1\0\0\x80", 4)}}
                             : SavedKey{0x98110000 + i, {std::string(i, 'x'), "y"}});
    const std::string image = imageOf(keys);
    const size_t end = image.find_last_not_of('\0') + 1;
    for (size_t place = 1; place < end; place += 13) {
        std::string damaged = image;
        for (size_t i = place; i < std::min(place + 16, image.size()); ++i)
            damaged[i] ^= static_cast<char>(0x35 + i * 7);
        const ParsedKeys parsed = parseDecryptedKeys(damaged);
        EXPECT_GE(parsed.keys.size() + 25, keys.size()) << place;
        size_t next = 0;
        for (const SavedKey& found : parsed.keys) {
            while (next < keys.size() && keys[next].key != found.key)
                ++next;
            ASSERT_LT(next, keys.size()) << "no key that was never there, at " << place;
            EXPECT_EQ(found.values, keys[next].values);
        }
        EXPECT_TRUE(parsed.damaged || parsed.keys.size() == keys.size());
    }
}

TEST(SavedKeys, AcceptsNoKeysAndRefusesNoHeader) {
    EXPECT_FALSE(parseKeys(std::string("\x10\x03\x00", 3)).damaged);
    EXPECT_TRUE(parseKeys(std::string("\x10\x03", 2)).damaged);
    EXPECT_TRUE(parseKeys(std::string("\x10\x02\x00", 3)).damaged);
}

TEST(SavedKeys, OlderFilesHaveNoChecksums) {
    std::string image = imageOf(some_keys);
    const auto used = static_cast<size_t>(uint8_t(image[1]) | uint8_t(image[2]) << 8);
    std::fill(image.begin() + static_cast<long>(used), image.end(), 0);
    expectFirst(parseDecryptedKeys(image), 3);
    image[4] ^= 1;
    image[8] = 0x7F;
    EXPECT_TRUE(parseDecryptedKeys(image).damaged);
    EXPECT_TRUE(parseDecryptedKeys(image).keys.empty());
}

TEST(SavedKeys, LeavesOutWhatFindsNoRoom) {
    constexpr int size = 3 + 2 * 11 + 32 + 2 + 2;
    KeyImage image(size);
    EXPECT_TRUE(image.append(0x88110001, {"1234"}));
    EXPECT_FALSE(image.append(0x98110002, {"a longer one"}));
    EXPECT_TRUE(image.append(0x88110003, {"1234"}));
    EXPECT_FALSE(image.append(0x88110004, {"1234"}));
    EXPECT_EQ(parseDecryptedKeys(image.finish()).keys.size(), 2u);
    EXPECT_EQ(KeyImage::room(size), 2 * 11);
}

} // namespace vireo
