#pragma once

// The encoding of every message: elements of a tag, a length and contents.

#include "kits/snmp/protocol.h"

namespace snmp {

// Takes elements from the front of a message. The first one that is not what was asked for fails the reader for good:
// from then on it returns zeros and empty ranges, so that callers check once, at the end.
class Reader {
public:
    explicit Reader(Bytes bytes) : rest_(bytes) {}

    bool failed() const { return failed_; }
    bool atEnd() const { return rest_.empty(); }
    Bytes rest() const { return rest_; }
    uint8_t nextTag() const { return rest_.empty() ? 0 : rest_[0]; }

    Bytes element(uint8_t tag); // its contents
    Bytes anyElement(uint8_t* tag);
    Reader open(uint8_t tag); // a reader of its contents, failed when there is no such element
    int32_t integer(uint8_t tag = tag_integer);
    uint32_t unsigned32(uint8_t tag);
    uint64_t unsigned64(uint8_t tag);
    size_t oid(uint32_t* arcs); // how many arcs there are; `arcs` holds `longest_oid`

    void fail();

private:
    Bytes rest_;
    bool failed_ = false;
};

// The arcs of encoded contents, 0 when they are no identifier.
size_t decodeOid(Bytes contents, uint32_t* arcs);

// Writes from the end of a buffer to its front, since a length stands before what it counts. What does not fit fails
// the writer for good.
class Writer {
public:
    // `written` bytes at the end of the buffer are there already.
    Writer(uint8_t* buffer, size_t size, size_t written = 0)
        : start_(buffer), end_(buffer + size), at_(end_ - written) {}

    bool failed() const { return failed_; }
    size_t size() const { return static_cast<size_t>(end_ - at_); }
    Bytes bytes() const { return {at_, size()}; }
    uint8_t* at() const { return at_; }

    void raw(Bytes bytes);
    void wrap(uint8_t tag, size_t size_before); // makes one element of all that was written since
    void integer(int32_t value, uint8_t tag = tag_integer);
    void unsigned64(uint64_t value, uint8_t tag); // also for the 32-bit types
    void octets(Bytes value, uint8_t tag = tag_octets);
    void oid(Oid value);
    void oidContents(Oid value);
    void clear() { at_ = end_; }
    void null(uint8_t tag = tag_null) { wrap(tag, size()); }

private:
    void byte(uint32_t value);

    uint8_t *start_, *end_, *at_;
    bool failed_ = false;
};

} // namespace snmp
