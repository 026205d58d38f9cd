#include "security/secure_area.h"

#include "platform/bytes.h"
#include "platform/checksum.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr size_t record_header = 8;
// Padding and a multiple of 16 make up the rest
constexpr size_t plain_size = secure_storage_size - secure_storage_records - 16;
constexpr size_t encrypted_size = plain_size + 1;
static_assert(encrypted_size % 16 == 0);
constexpr size_t all_headers = (secure_items + 1) * record_header; // the last one is that of the free room

uint32_t checkOf(std::string_view sector) {
    BlockChecksum check;
    crcbuf(sector.data() + secure_storage_seed, sector.size() - secure_storage_seed, &check);
    return check.value;
}

// An empty item takes one zero byte.
size_t sizeOf(const std::string& item) {
    return std::max<size_t>(item.size(), 1);
}

void addRecord(std::string& records, uint32_t tag, std::string_view value, size_t size) {
    char header[record_header];
    storeLittle32(header, tag);
    storeLittle32(header + 4, static_cast<uint32_t>(size));
    records.append(header, sizeof header).append(value).append(size - value.size(), '\0');
}

bool readRecords(std::string_view records, SecureItems& items) {
    for (uint32_t tag = 1; tag <= secure_items; ++tag) {
        if (records.size() < record_header || loadLittle32(records.data()) != tag) return false;
        const size_t length = loadLittle32(records.data() + 4);
        records.remove_prefix(record_header);
        if (length > records.size()) return false;
        std::string& item = items[tag - 1];
        item = records.substr(0, length);
        if (item.size() < 2 || item[0] == 0) item.clear();
        records.remove_prefix(length);
    }
    return true;
}

bool readEncryptedRecords(const std::string& sector, SecureItems& items) {
    std::string plain(encrypted_size, 0);
    int length = 0;
    return secUtils_decryptData(&sector[secure_storage_records], plain.data(), encrypted_size, &length) == 0 &&
           length == static_cast<int>(plain_size) && readRecords({plain.data(), plain_size}, items);
}

} // namespace

int roomBeside(const SecureItems& items) {
    size_t used = all_headers;
    for (const std::string& item : items)
        used += sizeOf(item);
    return static_cast<int>(plain_size) - static_cast<int>(used);
}

std::optional<std::string> buildSector(const Seed& seed, const SecureItems& items) {
    const int room = roomBeside(items);
    if (room < 0) return {};
    std::string records;
    records.reserve(plain_size);
    for (uint32_t tag = 1; tag <= secure_items; ++tag)
        addRecord(records, tag, items[tag - 1], sizeOf(items[tag - 1]));
    addRecord(records, 0, "", static_cast<size_t>(room));

    std::string sector(secure_storage_size, 0);
    std::copy_n(secure_storage_tag, sizeof secure_storage_tag, sector.data());
    std::copy(seed.begin(), seed.end(), sector.begin() + secure_storage_seed);
    int length = 0;
    if (secUtils_encryptData(records.data(), &sector[secure_storage_records], plain_size, &length) != 0 ||
        length != static_cast<int>(encrypted_size))
        return {};
    storeLittle32(&sector[secure_storage_check], checkOf(sector));
    return sector;
}

ParsedSector parseSector(const std::string& sector) {
    ParsedSector parsed{.state = SectorState::damaged};
    if (sector.size() != secure_storage_size) return parsed;
    const auto hasTag = [&](const char(&tag)[sizeof secure_storage_tag]) {
        return !std::memcmp(sector.data(), tag, sizeof tag);
    };
    const bool checked = loadLittle32(&sector[secure_storage_check]) == checkOf(sector);
    const std::string_view content = std::string_view(sector).substr(secure_storage_records);
    if (hasTag(secure_storage_tag)) {
        parsed.has_seed = true;
        std::copy_n(&sector[secure_storage_seed], seed_size, parsed.seed.begin());
        if (content.find_first_not_of('\0') == content.npos)
            parsed.state = SectorState::blank;
        else if (checked && readEncryptedRecords(sector, parsed.items))
            parsed.state = SectorState::good;
    } else if (hasTag(secure_storage_old_tag)) {
        constexpr size_t records = secure_storage_seed; // there is no seed in between
        if (checked && readRecords(std::string_view(sector).substr(records), parsed.items))
            parsed.state = SectorState::old;
    } else if (sector.find_first_not_of('\xFF') == sector.npos) {
        parsed.state = SectorState::blank;
    }
    if (parsed.state == SectorState::damaged) parsed.items = {};
    return parsed;
}

} // namespace vireo
