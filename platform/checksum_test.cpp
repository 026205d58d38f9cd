#include "platform/checksum.h"

#include <gtest/gtest.h>

using namespace vireo;

TEST(Checksum, Crc16HasItsKnownValues) {
    EXPECT_EQ(crc16("123456789", 9), 0xBB3D);
    EXPECT_EQ(crc16("\xFF\xFF", 2, 1), 0x2000) << "the EEPROM's empty length block";
    EXPECT_EQ(crc16("abc", 3, 1), 0x5769);
}

TEST(Checksum, BlockChecksumCarriesOnFromPieceToPiece) {
    const uint8_t data[] = {0, 0, 'a', 'b', 'c', 0, 0, 0};
    uint32_t whole = 0, whole_count = 0, pieces = 0, pieces_count = 0;
    EXPECT_EQ(crcbuf(data, sizeof data, &whole, &whole_count), 0);
    for (uint8_t byte : data)
        EXPECT_EQ(crcbuf(&byte, 1, &pieces, &pieces_count), 0);
    EXPECT_EQ(crcbuf(data, 0, &pieces, &pieces_count), 1);
    EXPECT_EQ(pieces, whole);
    EXPECT_EQ(pieces_count, sizeof data);

    uint32_t first = 0, count = 0;
    crcbuf("", 1, &first, &count);
    EXPECT_EQ(first, 0x7FFFFFFFu) << "a zero byte at the start uses step 0";
}
