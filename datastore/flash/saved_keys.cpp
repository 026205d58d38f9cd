#include "datastore/flash/saved_keys.h"

#include "datastore/dm.h"
#include "platform/bytes.h"
#include "platform/checksum.h"

#include <algorithm>

namespace vireo {

static constexpr size_t header_size = 3, used_offset = 1, block_size = 64, check_size = 2;
static constexpr size_t gap = 32; // no single damage hits both the records and their checksums

// Of all that stands behind so many bytes.
static constexpr size_t checksSize(size_t used) {
    return gap + ((used + block_size - 1) / block_size + 1) * check_size;
}

static uint16_t checkOf(std::string_view bytes) {
    return crc16(bytes.data(), bytes.size(), 1); // zeros have one that is not zero
}

// --------------------------------------------------------------------------------------------------- writing

KeyImage::KeyImage(int capacity) : image_(capacity, 0) {
    put(plain_keys, 1);
    put(0, 2); // `used`, which `finish` fills in
}

int KeyImage::room(int capacity) {
    size_t used = static_cast<size_t>(capacity);
    while (used > header_size && used + checksSize(used) > static_cast<size_t>(capacity))
        --used;
    return static_cast<int>(used - header_size);
}

int KeyImage::sizeOf(const std::vector<std::string>& values) {
    size_t size = 5;
    for (const std::string& value : values)
        size += 2 + value.size();
    return static_cast<int>(size);
}

void KeyImage::put(std::string_view bytes) {
    bytes.copy(&image_[used_], bytes.size());
    used_ += bytes.size();
}

void KeyImage::put(uint32_t number, int bytes) {
    char little_endian[4];
    storeLittle32(little_endian, number);
    put({little_endian, size_t(bytes)});
}

bool KeyImage::append(Key key, const std::vector<std::string>& values) {
    const size_t end = used_ + static_cast<size_t>(sizeOf(values));
    if (end + checksSize(end) > image_.size()) return false;
    put(key, 4);
    put(values.size(), 1);
    for (const std::string& value : values) {
        put(value.size(), 2);
        put(value);
    }
    return true;
}

std::string KeyImage::finish() {
    storeLittle16(&image_[used_offset], used_);
    const std::string_view records = std::string_view(image_).substr(0, used_);
    std::string checks(checksSize(used_) - gap - check_size, 0);
    for (size_t block = 0; block * check_size < checks.size(); ++block)
        storeLittle16(&checks[block * check_size], checkOf(records.substr(block * block_size, block_size)));
    used_ += gap;
    put(checks);
    put(checkOf(checks), check_size);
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
    if (!isPersistent(record.key) || instances == 0) return false;
    while (instances-- > 0) {
        std::string_view value;
        if (!reader.number(length, 2) || length > largest_persistent_value || !reader.take(value, length))
            return false;
        record.values.emplace_back(value);
    }
    return true;
}

// ------------------------------------------------------------------------------- what is whole of a damaged image

class Salvage {
public:
    explicit Salvage(std::string_view image) : image_(image) {}

    // Finds the checksums by their own, since `used` may be damaged itself.
    bool findChecks() {
        const size_t last = image_.find_last_not_of('\0');
        if (last == image_.npos) return false;
        for (size_t used = header_size;
             used + checksSize(used) <= std::min(last + 1 + check_size, image_.size()); ++used) {
            if (used + checksSize(used) <= last) continue;
            const std::string_view checks = image_.substr(used + gap, checksSize(used) - gap - check_size);
            if (checkOf(checks) != loadLittle16(checks.data() + checks.size())) continue;
            used_ = used;
            checks_ = checks;
            return true;
        }
        return false;
    }

    ParsedKeys records() const {
        ParsedKeys parsed;
        for (size_t place = header_size; place < used_;) {
            SavedKey record;
            const size_t end = recordAt(place, &record);
            if (end) {
                parsed.keys.push_back(std::move(record));
                place = end;
            } else {
                parsed.damaged = true;
                place = nextRecord(place);
            }
        }
        return parsed;
    }

private:
    bool isWhole(size_t block) const {
        const size_t place = block * block_size;
        return checkOf(image_.substr(place, std::min(block_size, used_ - place))) ==
               loadLittle16(&checks_[block * check_size]);
    }

    // Where the record ends; 0 when there is none, or not a whole one.
    size_t recordAt(size_t place, SavedKey* record) const {
        Reader reader(image_.substr(place, used_ - place));
        if (!readRecord(reader, *record) || (isWord(record->key) && record->values[0].size() != 4)) return 0;
        const size_t end = used_ - reader.left();
        for (size_t block = place / block_size; block * block_size < end; ++block)
            if (!isWhole(block)) return 0;
        return end;
    }

    // Behind a damage: the first place from which records follow each other up to the end or to the next damage.
    size_t nextRecord(size_t place) const {
        while (place < used_ && isWhole(place / block_size))
            place = (place / block_size + 1) * block_size;
        while (place < used_ && !isWhole(place / block_size))
            place = (place / block_size + 1) * block_size;
        for (; place < used_; ++place)
            if (recordsFollow(place)) return place;
        return used_;
    }
    bool recordsFollow(size_t place) const {
        for (int found = 0; place < used_; ++found) {
            SavedKey record;
            const size_t end = recordAt(place, &record);
            if (!end) return found > 0 && isDamagedWithin(place, largest_persistent_value);
            place = end;
        }
        return true;
    }
    bool isDamagedWithin(size_t place, size_t length) const {
        const size_t end = std::min(used_, place + length);
        for (size_t block = place / block_size; block * block_size < end; ++block)
            if (!isWhole(block)) return true;
        return false;
    }

    std::string_view image_, checks_;
    size_t used_ = 0;
};

size_t usedBytes(std::string_view image) {
    return image.size() < header_size ? 0 : loadLittle16(&image[used_offset]);
}

} // namespace

ParsedKeys parseKeys(std::string_view image) {
    const size_t used = usedBytes(image);
    if (used < header_size) return {{}, true};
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
    if (Salvage salvage(image); salvage.findChecks()) return salvage.records();
    ParsedKeys parsed = parseKeys(image);
    if (parsed.damaged) return {{}, true};
    return parsed;
}

} // namespace vireo
