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
    BlockChecksum whole, pieces, other;
    EXPECT_EQ(crcbuf(data, sizeof data, &whole), 0);
    for (uint8_t byte : data) {
        EXPECT_EQ(crcbuf(&byte, 1, &pieces), 0);
        crcbuf("\0", 1, &other); // somebody else's sum
    }
    EXPECT_EQ(crcbuf(data, 0, &pieces), 1);
    EXPECT_EQ(pieces.value, whole.value);

    BlockChecksum first;
    crcbuf("", 1, &first);
    EXPECT_EQ(first.value, 0x7FFFFFFFu) << "a zero byte at the start uses step 0";
}
