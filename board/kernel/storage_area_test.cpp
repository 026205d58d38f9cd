#include "board/kernel/storage_area.h"

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <gtest/gtest.h>
#include <random>
#include <sys/wait.h>
#include <unistd.h>
#include <vector>

using kernel::StorageArea;

namespace {

constexpr size_t page = StorageArea::page_size, sector = 64 * 1024;

struct StorageTest : testing::Test {
    std::string folder;
    void SetUp() override {
        char name[] = "/tmp/vireo-storage-XXXXXX";
        folder = mkdtemp(name);
    }
    void TearDown() override { std::filesystem::remove_all(folder); }
    std::string file() const { return folder + "/area"; }
};

// Runs `work` in a process of its own and kills it after a random time: what the file holds then is a power
// cut's.
void cutShort(const std::function<void()>& work, unsigned microseconds) {
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
        while (true)
            work();
    }
    usleep(microseconds);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

bool isOneByte(const unsigned char* from, size_t size) {
    return std::all_of(from, from + size, [&](unsigned char byte) { return byte == *from; });
}

} // namespace

TEST_F(StorageTest, ReadsErasedWhereNothingWasWritten) {
    StorageArea area(file(), sector, StorageArea::Room::as_needed);
    ASSERT_EQ(area.write(1000, "text", 4), 0);
    char found[8];
    ASSERT_EQ(area.read(998, found, 8), 0);
    EXPECT_EQ(std::memcmp(found, "\xFF\xFFtext\xFF\xFF", 8), 0);
    EXPECT_EQ(area.length(), 1004u);
    ASSERT_EQ(area.erase(), 0);
    EXPECT_EQ(area.length(), 0u);
    ASSERT_EQ(area.read(1000, found, 4), 0);
    EXPECT_EQ(std::memcmp(found, "\xFF\xFF\xFF\xFF", 4), 0);
}

TEST_F(StorageTest, RefusesWhatLiesOutside) {
    StorageArea area(file(), sector);
    char buffer[page * 2];
    EXPECT_EQ(area.write(sector - page, buffer, sizeof buffer), EINVAL);
    EXPECT_EQ(area.read(SIZE_MAX, buffer, 1), EINVAL);
    EXPECT_EQ(area.read(1, buffer, SIZE_MAX), EINVAL);
    EXPECT_EQ(StorageArea(folder + "/missing/area", sector).write(0, buffer, 1), ENOENT);
}

TEST_F(StorageTest, PowerCutLeavesPagesWhole) {
    ASSERT_EQ(StorageArea(file(), sector).erase(), 0);
    std::mt19937 random(1);
    std::vector<unsigned char> found(sector);
    bool torn = false;
    for (int round = 0; round < 40; ++round) {
        cutShort(
            [&, value = static_cast<unsigned char>(round)]() mutable {
                static StorageArea area(file(), sector);
                const std::vector<unsigned char> content(sector - 3 * page, value++);
                area.write(3 * page, content.data(), content.size());
            },
            random() % 5000);
        StorageArea area(file(), sector);
        ASSERT_EQ(area.length(), sector);
        ASSERT_EQ(area.read(0, found.data(), sector), 0);
        for (size_t place = 0; place < sector; place += page)
            ASSERT_TRUE(isOneByte(&found[place], page)) << "page at " << place;
        ASSERT_TRUE(isOneByte(found.data(), 3 * page));
        torn = torn || !isOneByte(&found[3 * page], sector - 3 * page);
    }
    RecordProperty("torn_between_pages", torn);
}

TEST_F(StorageTest, PowerCutLeavesAReplacedAreaOldOrNew) {
    ASSERT_EQ(StorageArea(file(), sector).erase(), 0);
    std::mt19937 random(2);
    std::vector<unsigned char> found(sector);
    for (int round = 0; round < 40; ++round) {
        cutShort(
            [&, value = static_cast<unsigned char>(round)]() mutable {
                static StorageArea area(file(), sector);
                const std::vector<unsigned char> content(sector, value++);
                if (value % 4)
                    area.replace(content.data(), content.size());
                else
                    area.erase();
            },
            random() % 5000);
        StorageArea area(file(), sector);
        ASSERT_EQ(area.length(), sector);
        ASSERT_EQ(area.read(0, found.data(), sector), 0);
        ASSERT_TRUE(isOneByte(found.data(), sector));
    }
}
