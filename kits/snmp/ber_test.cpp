/*
 * Checks the reader and the writer against each other and against bytes written out by hand.
 * Values go out through a Writer and must come back equal through a Reader; malformed input must
 * fail the reader, and a buffer that is too small must fail the writer without a byte outside it
 * being touched.
 */
#include "kits/snmp/ber.h"
#include "kits/snmp/oid.h"

#include <gtest/gtest.h>

#include <vector>

using namespace snmp;

namespace {

using Octets = std::vector<uint8_t>;

TEST(SnmpBer, IntegersTakeTheFewestBytesAndComeBack) {
    struct Case {
        int32_t value;
        Octets encoded;
    };
    // The values sit where the number of bytes changes: 127 fits in one, 128 needs a zero in front
    // to stay positive, and -129 is the first negative number that needs two.
    const Case cases[] = {
        {0, {2, 1, 0}},
        {127, {2, 1, 127}},
        {128, {2, 2, 0, 128}},
        {-1, {2, 1, 255}},
        {-128, {2, 1, 128}},
        {-129, {2, 2, 255, 127}},
        {65536, {2, 3, 1, 0, 0}},
        {INT32_MIN, {2, 4, 128, 0, 0, 0}},
        {INT32_MAX, {2, 4, 127, 255, 255, 255}},
    };
    for (const Case& test : cases) {
        uint8_t buffer[16];
        Writer writer(buffer, sizeof buffer);
        writer.integer(test.value);
        EXPECT_EQ(Octets(writer.bytes().begin(), writer.bytes().end()), test.encoded) << test.value;
        Reader reader(test.encoded);
        EXPECT_EQ(reader.integer(), test.value);
        EXPECT_FALSE(reader.failed());
    }
}

// The arcs lie at the edges of the seven-bit groups: 16383 fills two bytes, 16384 needs three and
// 4294967295 five. 2.100 has a second arc above 39, which only root 2 allows.
TEST(SnmpBer, IdentifiersComeBack) {
    for (const char* text :
         {"0.0", "1.3.6.1.2.1.1.1.0", "1.3.128.16383.16384.4294967295", "2.100.3", "1.0.8802"}) {
        uint32_t arcs[longest_oid], back[longest_oid];
        size_t count = static_cast<size_t>(parseOid(text, arcs));
        uint8_t buffer[64];
        Writer writer(buffer, sizeof buffer);
        writer.oid({arcs, count});
        Reader reader(writer.bytes());
        ASSERT_EQ(reader.oid(back), count) << text;
        EXPECT_TRUE(equal({arcs, count}, {back, count})) << text;
    }
}

TEST(SnmpBer, RefusesWhatIsNoElement) {
    const Octets cases[] = {
        {},                                   // nothing
        {2},                                  // no length
        {2, 2, 1},                            // cut short
        {2, 0x80, 1, 0, 0},                   // no definite length
        {2, 0x85, 0, 0, 0, 0, 1, 1},          // a length of five bytes
        {2, 0x84, 0xFF, 0xFF, 0xFF, 0xFF, 1}, // longer than memory
        {2, 5, 1, 1, 1, 1, 1},                // more than 32 bits
        {2, 0},                               // no number at all
        {4, 1, 1},                            // another type
    };
    for (const Octets& test : cases) {
        Reader reader(test);
        reader.integer();
        EXPECT_TRUE(reader.failed()) << testing::PrintToString(test);
        EXPECT_EQ(reader.integer(), 0) << "a failed reader stays failed";
    }
    // Empty contents, an arc whose last byte announces another, and an arc of 16 << 28, which is
    // 2^32 and so one more than 32 bits hold.
    const Octets identifiers[] = {{6, 0}, {6, 2, 0x2B, 0x81}, {6, 6, 0x2B, 0x90, 0x80, 0x80, 0x80, 0x00}};
    uint32_t arcs[longest_oid];
    for (const Octets& test : identifiers) {
        Reader reader(test);
        EXPECT_EQ(reader.oid(arcs), 0u) << testing::PrintToString(test);
        EXPECT_TRUE(reader.failed());
    }
    // Three bytes of header and 128 of contents, all 1. The first of them stands for two arcs,
    // which makes 129.
    Octets too_many(2 + 128, 1);
    too_many[0] = tag_oid;
    too_many[1] = 0x81; // the length follows in a byte of its own
    too_many[2] = 128;
    too_many.push_back(1);
    Reader reader(too_many);
    EXPECT_EQ(reader.oid(arcs), 0u) << "129 arcs";
}

TEST(SnmpBer, AFullBufferFailsTheWriter) {
    uint8_t buffer[8] = {};
    // The writer gets bytes 1 to 4 only, so bytes 0 and 5 show whether it strays. Five octets do
    // not fit and none is copied, but wrap() still writes a length and a tag inside the range; the
    // failure has to outlast that.
    Writer writer(buffer + 1, 4);
    writer.octets(Octets(5, 9));
    EXPECT_TRUE(writer.failed());
    EXPECT_EQ(buffer[0], 0);
    EXPECT_EQ(buffer[5], 0);
}

} // namespace
