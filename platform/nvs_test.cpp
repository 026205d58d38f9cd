#include "platform/nvs.h"

#include "platform/errors.h"
#include "platform/io.h"

#include <cstring>
#include <gtest/gtest.h>

using namespace vireo;

namespace {

uint8_t memory[256];

const Eeprom simulated{[] { return 0; },
                       [](int offset, void* buffer, int count) {
                           if (offset + count > static_cast<int>(sizeof memory)) return -1;
                           std::memcpy(buffer, memory + offset, static_cast<size_t>(count));
                           return 0;
                       },
                       [](int offset, const void* buffer, int count) {
                           if (offset + count > static_cast<int>(sizeof memory)) return -1;
                           std::memcpy(memory + offset, buffer, static_cast<size_t>(count));
                           return 0;
                       },
                       sizeof memory};

int errorOfOpen(const char* path, int flags) {
    errno = 0;
    EXPECT_EQ(vireo::open(path, flags), -1);
    return errno;
}

struct NvsTest : testing::Test {
    void SetUp() override {
        std::memset(memory, 0x5A, sizeof memory);
        ASSERT_EQ(nvsInit(simulated), 0);
    }
};

} // namespace

TEST_F(NvsTest, ResetsADamagedLengthBlock) {
    EXPECT_EQ(errorOfOpen("/nvs/dm", open_read_write), error_no_entry);
    EXPECT_EQ(std::memcmp(memory + 0x30, "\x00\x20\xFF\xFF", 4), 0);
}

TEST_F(NvsTest, KeepsTheFileOverARestart) {
    const int file = vireo::creat("/nvs/dm", open_read_write);
    ASSERT_GE(file, 0);
    EXPECT_EQ(errorOfOpen("/nvs/dm", open_read_only), error_busy);
    EXPECT_EQ(vireo::write(file, "settings", 8), 8);
    const char large[sizeof memory] = {};
    EXPECT_EQ(vireo::write(file, large, sizeof memory - 0x34), -1); // does not fit behind them
    EXPECT_EQ(errno, error_invalid);
    vireo::close(file);

    ASSERT_EQ(nvsInit(simulated), 0);
    const int again = vireo::open("/nvs/dm", open_read_only);
    ASSERT_GE(again, 0);
    char found[20] = {};
    EXPECT_EQ(vireo::lseek(again, 3, 0), 3);
    EXPECT_EQ(vireo::read(again, found, sizeof found), 5);
    EXPECT_STREQ(found, "tings");
    EXPECT_EQ(vireo::lseek(again, -1, 1), 7);
    EXPECT_EQ(vireo::write(again, "x", 1), -1);
    EXPECT_EQ(errno, error_access);
    vireo::close(again);
    EXPECT_EQ(errorOfOpen("/nvs/other", open_read_only), error_no_entry);
    EXPECT_EQ(errorOfOpen("/nvs/dm", open_truncate), error_access);
    EXPECT_EQ(vireo::remove("/nvs/dm"), 0);
    EXPECT_EQ(errorOfOpen("/nvs/dm", open_read_only), error_no_entry);
}

TEST(Nvs, IsNotThereWithoutAnEeprom) {
    EXPECT_EQ(nvsInit(), -1);
    EXPECT_EQ(vireo::open("/nvs/dm", open_create | open_read_write), -1);
}
