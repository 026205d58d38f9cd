#include "platform/heap.h"

#include "board/kernel/memory.h"
#include "platform/arena.h"
#include "platform/errors.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

using namespace vireo;

// A model keeps what every block must hold; the arena must never mix them up, lose room or give a block twice.
TEST(Arena, KeepsEveryBlockThroughRandomUse) {
    std::vector<char> memory(1 << 20);
    Arena arena;
    void* start = memory.data();
    size_t room = memory.size();
    std::align(Arena::alignment, room - 64, start, room);
    arena.start(start, room);

    struct Block {
        unsigned char* data;
        size_t size;
        unsigned char mark;
    };
    std::vector<Block> blocks;
    std::mt19937 random(1);
    const auto fill = [](const Block& block) { std::memset(block.data, block.mark, block.size); };
    const auto check = [](const Block& block, size_t size) {
        for (size_t i = 0; i < size; ++i)
            ASSERT_EQ(block.data[i], block.mark);
    };
    int refused = 0;
    for (int round = 0; round < 100'000; ++round) {
        const size_t size = random() % (random() % 8 ? 300 : 40'000);
        const auto mark = static_cast<unsigned char>(random());
        const size_t pick = blocks.empty() ? 0 : random() % blocks.size();
        switch (blocks.size() < 3 ? 0 : random() % 5) {
        case 0:
        case 1: {
            const size_t alignment = random() % 4 ? 16 : size_t{32} << random() % 8;
            auto* data = static_cast<unsigned char*>(arena.allocateAligned(alignment, size));
            if (!data) {
                ++refused;
                break;
            }
            ASSERT_EQ(reinterpret_cast<uintptr_t>(data) % alignment, 0u);
            ASSERT_TRUE(arena.contains(data, size));
            blocks.push_back({data, size, mark});
            fill(blocks.back());
            break;
        }
        case 2:
            if (Block& block = blocks[pick]; arena.resize(block.data, size)) {
                check(block, std::min(size, block.size));
                block.size = size;
                fill(block);
            }
            break;
        default:
            check(blocks[pick], blocks[pick].size);
            ASSERT_EQ(arena.sizeOf(blocks[pick].data), blocks[pick].size);
            arena.release(blocks[pick].data);
            blocks[pick] = blocks.back();
            blocks.pop_back();
        }
    }
    EXPECT_GT(refused, 0); // it was full at times
    for (const Block& block : blocks)
        arena.release(block.data);
    EXPECT_EQ(arena.allocated(), 0u);
    int pieces = 0;
    arena.forEach([&](void*, size_t, bool) { ++pieces; });
    EXPECT_EQ(pieces, 1);
}

TEST(Heap, LiesWhereThirtyTwoBitsReach) {
    void* block = vireo::malloc(100);
    ASSERT_TRUE(block);
    EXPECT_EQ(heapPointer(heapWord(block)), block);
    EXPECT_EQ(kernel::cardMemory(kernel::physical(block), 100), block);
    EXPECT_EQ(heapWord(nullptr), 0u);
    EXPECT_FALSE(onHeap(&block));
    vireo::free(block);
}

TEST(Heap, SaysWhenItIsUsedUp) {
    EXPECT_EQ(vireo::malloc(kernel::card_memory_size), nullptr);
    EXPECT_EQ(errno, error_no_memory);
    EXPECT_EQ(vireo::calloc(SIZE_MAX / 2, 4), nullptr);
    EXPECT_TRUE(HeapPtr<void>(vireo::malloc(kernel::card_memory_size - 1024)));
}

TEST(HeapDeathTest, FindsMisuse) {
    auto* block = static_cast<char*>(vireo::malloc(24));
    auto* next = static_cast<char*>(vireo::malloc(24));
    EXPECT_DEATH(vireo::free(block + 16), "");
    EXPECT_DEATH(
        {
            std::memset(block, 0, static_cast<size_t>(next - block));
            vireo::free(next);
        },
        "");
    vireo::free(block);
    EXPECT_DEATH(vireo::free(block), "");
    vireo::free(next);
}

TEST(CardMemory, RefusesWhatIsNotThere) {
    auto* block = static_cast<char*>(vireo::malloc(16));
    const uint32_t start = kernel::physical(heapArena().contains(block, 1) ? block : nullptr) & ~0xFFFFFFFu;
    const auto size = static_cast<uint32_t>(kernel::card_memory_size);
    EXPECT_TRUE(kernel::cardMemory(start, size));
    EXPECT_FALSE(kernel::cardMemory(start, size + 1));
    EXPECT_FALSE(kernel::cardMemory(start + size - 4, 5));
    EXPECT_FALSE(kernel::cardMemory(start - 1, 1));
    EXPECT_FALSE(kernel::cardMemory(start + 16, SIZE_MAX));
    EXPECT_EQ(kernel::allocateContiguous(4096), nullptr); // given once
    vireo::free(block);
}

TEST(CardMemory, KnowsWhatCanBeRead) {
    static const char text[] = "text";
    EXPECT_TRUE(kernel::readable(text, sizeof text));
    EXPECT_FALSE(kernel::readable(nullptr, 1));
    EXPECT_FALSE(kernel::readable(reinterpret_cast<void*>(16), 8));
    EXPECT_FALSE(kernel::readable(text, size_t{1} << 40));
}
