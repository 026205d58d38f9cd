/*
 * Converts integers, octet strings and object identifiers to tagged elements and back. Typed reads
 * go through element() to anyElement(), which alone checks lengths against the bytes that are
 * left. Typed writes note the size, put down the contents from the last byte to the first, and let
 * wrap() add length and tag in front.
 */
#include "kits/snmp/ber.h"

#include <cstring>

namespace snmp {

namespace {

constexpr uint8_t more_bits = 0x80; // in an arc: further bytes follow. In a length: it has bytes of its own
constexpr uint8_t seven_bits = 0x7F;
constexpr uint32_t arcs_of_first_root = 40; // the first two arcs share a number: first * 40 + second

} // namespace

void Reader::fail() {
    // Dropping the rest makes each later read fail too, as there is no element left to take.
    failed_ = true;
    rest_ = {};
}

Bytes Reader::anyElement(uint8_t* tag) {
    if (rest_.size() < 2) return fail(), Bytes();
    *tag = rest_[0];
    size_t length = rest_[1], header = 2;
    // A long length such as 0x82 0x01 0x2C has two bytes: 1 << 8 | 44 = 300. Four bytes at most
    // keep the value within 32 bits.
    if (length & more_bits) {
        size_t bytes = length & seven_bits;
        if (bytes == 0 || bytes > 4 || rest_.size() < header + bytes) return fail(), Bytes();
        length = 0;
        while (bytes--)
            length = length << 8 | rest_[header++];
    }
    // Compares with what remains instead of adding to the length, so a huge length cannot wrap
    // around.
    if (length > rest_.size() - header) return fail(), Bytes();
    Bytes contents = rest_.subspan(header, length);
    rest_ = rest_.subspan(header + length);
    return contents;
}

Bytes Reader::element(uint8_t tag) {
    if (nextTag() != tag) return fail(), Bytes();
    return anyElement(&tag);
}

Reader Reader::open(uint8_t tag) {
    Reader contents(element(tag));
    // Without this, a missing element would look like one that is present but empty.
    if (failed_) contents.fail();
    return contents;
}

int32_t Reader::integer(uint8_t tag) {
    Bytes contents = element(tag);
    if (contents.empty() || contents.size() > 4) return fail(), 0;
    // Starting with all ones extends the sign: the single byte 0x80 gives 0xFFFFFF80, which is
    // -128.
    uint32_t value = contents[0] & more_bits ? ~0u : 0;
    for (uint8_t byte : contents)
        value = value << 8 | byte;
    return static_cast<int32_t>(value);
}

uint32_t Reader::unsigned32(uint8_t tag) {
    uint64_t value = unsigned64(tag);
    if (value > UINT32_MAX) return fail(), 0;
    return static_cast<uint32_t>(value);
}

// Some managers leave out the zero byte in front of a number whose first bit is set: it is taken as it was meant.
uint64_t Reader::unsigned64(uint8_t tag) {
    Bytes contents = element(tag);
    // Nine bytes pass only when the first is the zero that keeps a full 64-bit number positive.
    if (contents.empty() || contents.size() > 9 || (contents.size() == 9 && contents[0] != 0)) return fail(), 0;
    uint64_t value = 0;
    for (uint8_t byte : contents)
        value = value << 8 | byte;
    return value;
}

size_t Reader::oid(uint32_t* arcs) {
    size_t count = decodeOid(element(tag_oid), arcs);
    if (count == 0) fail();
    return count;
}

size_t decodeOid(Bytes contents, uint32_t* arcs) {
    // A last byte that announces another one means that the final arc is cut short.
    if (contents.empty() || contents.back() & more_bits) return 0;
    size_t count = 1; // the first number makes two arcs
    uint64_t arc = 0;
    for (uint8_t byte : contents) {
        arc = arc << 7 | (byte & seven_bits);
        // Checked after each byte, so the 64-bit sum never overflows, however many bytes an arc
        // has.
        if (arc > UINT32_MAX) return 0;
        if (byte & more_bits) continue;
        if (count == longest_oid) return 0;
        arcs[count++] = static_cast<uint32_t>(arc);
        arc = 0;
    }
    // 43 becomes 1.3 and 180 becomes 2.100: only below root 2 may the second arc exceed 39.
    arcs[0] = arcs[1] < arcs_of_first_root ? 0 : arcs[1] < 2 * arcs_of_first_root ? 1 : 2;
    arcs[1] -= arcs[0] * arcs_of_first_root;
    return count;
}

void Writer::byte(uint32_t value) {
    if (at_ == start_)
        failed_ = true;
    else
        *--at_ = static_cast<uint8_t>(value);
}

void Writer::raw(Bytes bytes) {
    if (bytes.size() > static_cast<size_t>(at_ - start_)) {
        failed_ = true;
        return;
    }
    at_ -= bytes.size();
    // The source may overlap the buffer, which memmove allows.
    if (!bytes.empty()) memmove(at_, bytes.data(), bytes.size());
}

void Writer::wrap(uint8_t tag, size_t size_before) {
    // Taken before the length's own bytes are written, as those change size(). For 300 the bytes
    // go down as 0x2C, 0x01, 0x82 and then the tag.
    size_t length = size() - size_before;
    if (length < more_bits) {
        byte(static_cast<uint32_t>(length));
    } else {
        uint32_t bytes = 0;
        for (; length; length >>= 8, bytes++)
            byte(length & 0xFF);
        byte(more_bits | bytes);
    }
    byte(tag);
}

void Writer::integer(int32_t value, uint8_t tag) {
    size_t before = size();
    int32_t rest = value;
    uint32_t last;
    // Stops once the rest is nothing but the sign of the last byte. 128 writes 0x80, which alone
    // would read as -128, so another turn adds a zero.
    do {
        last = rest & 0xFF;
        byte(last);
        rest >>= 8;
    } while (rest != (last & more_bits ? -1 : 0));
    wrap(tag, before);
}

void Writer::unsigned64(uint64_t value, uint8_t tag) {
    size_t before = size();
    uint32_t last;
    do {
        last = value & 0xFF;
        byte(last);
        value >>= 8;
    } while (value);
    if (last & more_bits) byte(0); // or it would read as negative
    wrap(tag, before);
}

void Writer::octets(Bytes value, uint8_t tag) {
    size_t before = size();
    raw(value);
    wrap(tag, before);
}

void Writer::oid(Oid value) {
    size_t before = size();
    oidContents(value);
    wrap(tag_oid, before);
}

void Writer::oidContents(Oid value) {
    for (size_t i = value.size(); i-- > 0;) {
        uint64_t arc = value[i];
        // The second arc takes the first one in, and setting i to 0 ends the loop: 1.3 is written
        // as 43. A lone arc counts as if followed by 0.
        if (i == 1 || (i == 0 && value.size() == 1)) {
            arc = value[0] * uint64_t{arcs_of_first_root} + (i == 1 ? arc : 0);
            i = 0;
        }
        // The lowest seven bits are read last, so they carry no flag: 128 is written as 0x00, then
        // 0x81 in front of it.
        byte(arc & seven_bits);
        while (arc >>= 7)
            byte((arc & seven_bits) | more_bits);
    }
    if (value.empty()) byte(0); // 0.0, the identifier of nothing
}

} // namespace snmp
