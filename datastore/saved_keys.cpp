/*
 * Turns keys and their values into the stored byte image and back. KeyImage appends records behind
 * a header whose length field is filled in last, by `finish`. In the other direction parseKeys
 * walks the records with a Reader that never goes past the bytes it was given, and stops at the
 * first bad one. parseDecryptedKeys builds on it, but gives all or nothing.
 */
#include "datastore/saved_keys.h"

#include "datastore/dm.h"
#include "platform/bytes.h"

#include <algorithm>

namespace vireo {

static constexpr int header_size = 3, used_offset = 1;

// --------------------------------------------------------------------------------------------------- writing

KeyImage::KeyImage(int capacity) : image_(capacity, 0) {
    put(plain_keys, 1);
    put(0, 2); // `used`, which `finish` fills in
}

void KeyImage::put(std::string_view bytes) {
    // Once a piece finds no room, wanted_ is past the end and stays there, so no later and smaller
    // piece is written behind a gap. Counting goes on, which tells the caller how much capacity
    // would have been needed.
    if (wanted_ + bytes.size() <= image_.size()) bytes.copy(&image_[wanted_], bytes.size());
    wanted_ += bytes.size();
}

void KeyImage::put(uint32_t number, int bytes) {
    // The low byte comes first, so the leading `bytes` bytes are the number: 300 in two bytes is
    // 0x2C 0x01. Higher bytes are cut.
    char little_endian[4];
    storeLittle32(little_endian, number);
    put({little_endian, size_t(bytes)});
}

// One value "ab" takes 4 + 1 + 2 + 2 = 9 bytes, so the first such record brings wanted_ from 3 to
// 12. The count has one byte, so at most 255 values fit it.
void KeyImage::append(Key key, const std::vector<std::string>& values) {
    put(key, 4);
    put(values.size(), 1);
    for (const std::string& value : values) {
        put(value.size(), 2);
        put(value);
    }
}

std::string KeyImage::finish() {
    storeLittle16(&image_[used_offset], wanted_);
    // The image is moved out, so nothing can be appended afterwards; wanted() keeps its value.
    return std::move(image_);
}

// --------------------------------------------------------------------------------------------------- reading

namespace {

class Reader {
public:
    explicit Reader(std::string_view bytes) : rest_(bytes) {}

    size_t left() const { return rest_.size(); }

    bool number(uint32_t& number, int bytes) {
        std::string_view taken;
        // The zeros stand for the high bytes that a number of 1 or 2 bytes does not have.
        char little_endian[4] = {};
        if (!take(taken, bytes)) return false;
        taken.copy(little_endian, bytes);
        number = loadLittle32(little_endian);
        return true;
    }

    bool take(std::string_view& taken, size_t count) {
        if (count > rest_.size()) return false;
        taken = rest_.substr(0, count);
        rest_.remove_prefix(count);
        return true;
    }

private:
    std::string_view rest_;
};

bool readRecord(Reader& reader, SavedKey& record) {
    uint32_t instances, length;
    if (!reader.number(record.key, 4) || !reader.number(instances, 1)) return false;
    // No instances at all counts as damage, like a key that is not persistent.
    if (!isPersistent(record.key) || instances == 0) return false;
    while (instances-- > 0) {
        std::string_view value;
        if (!reader.number(length, 2) || length > largest_persistent_value || !reader.take(value, length))
            return false;
        record.values.emplace_back(value);
    }
    return true;
}

size_t usedBytes(std::string_view image) {
    return image.size() < header_size ? 0 : loadLittle16(&image[used_offset]);
}

} // namespace

ParsedKeys parseKeys(std::string_view image) {
    const size_t used = usedBytes(image);
    // An image shorter than its header gives 0 here and is damaged too; exactly 3 is a good image
    // without records.
    if (used < header_size) return {{}, true};
    // If `used` points past the end, the image is reported as damaged, but the records that are
    // there are still read.
    ParsedKeys parsed{{}, used > image.size()};
    Reader reader(image.substr(header_size, used - header_size));
    while (reader.left() > 0) {
        SavedKey record;
        if (!readRecord(reader, record)) {
            parsed.damaged = true;
            break;
        }
        parsed.keys.push_back(std::move(record));
    }
    return parsed;
}

ParsedKeys parseDecryptedKeys(std::string_view image) {
    ParsedKeys parsed = parseKeys(image);
    // The start is limited to the image's size, because `substr` throws for a position past the
    // end.
    const std::string_view rest = image.substr(std::min(usedBytes(image), image.size()));
    if (parsed.damaged || rest.find_first_not_of('\0') != rest.npos) return {{}, true};
    return parsed;
}

} // namespace vireo
