#include "discovery/announce/announce.h"

#include "datastore/crypto.h"
#include "platform/bytes.h"

#include <algorithm>
#include <cstdio>

namespace vireo {

namespace {

enum Field : uint16_t {
    field_product = 0x03F9,
    field_factory_address = 0x0401,
    field_own_address = 0x0402,
    field_serial_number = 0x0404,
    field_host_name = 0x0406,
    field_password = 0x0456
};
constexpr size_t header_length = 12, field_header = 4, longest_record = 287;
constexpr size_t crc_at = 4, length_at = 8;

uint32_t crc32(std::string_view bytes) {
    uint32_t crc = 0xFFFFFFFF;
    for (const char byte : bytes) {
        crc ^= static_cast<uint8_t>(byte);
        for (int bit = 0; bit < 8; ++bit)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

} // namespace

std::string passwordDigest(std::string_view password) {
    const std::string text = '\0' + std::string(password);
    uint8_t digest[32];
    if (!sha256(text.data(), text.size(), digest)) return {};
    std::string digits;
    for (const uint8_t byte : digest) {
        char two[3];
        std::snprintf(two, sizeof two, "%02X", byte);
        digits += two;
    }
    return digits;
}

std::string announcementRecord(const Announcement& announcement) {
    std::string record(header_length, '\0');
    record[0] = 1; // version
    const auto add = [&](Field type, const std::string& value, size_t room) {
        if (record.size() + std::max(room, field_header + value.size()) > longest_record) return false;
        char header[field_header];
        storeLittle16(header, type);
        storeLittle16(header + 2, static_cast<uint32_t>(value.size()));
        record.append(header, sizeof header).append(value);
        return true;
    };
    const auto& [product, factory, own, serial, host, digest] = announcement;
    const bool is_whole = !product.empty() && !factory.empty() && add(field_product, product, 68) &&
                          add(field_factory_address, factory, 16) && add(field_own_address, own, 50) &&
                          add(field_serial_number, serial, 36) && (!host || add(field_host_name, *host, 37)) &&
                          (!digest || add(field_password, *digest, 68));
    if (!is_whole) return {};
    storeLittle32(&record[length_at], static_cast<uint32_t>(record.size()));
    storeLittle32(&record[crc_at], crc32(record));
    return record;
}

} // namespace vireo
