#include "board/kernel/factory.h"

#include <algorithm>
#include <cassert>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <sys/random.h>

namespace kernel {

static void fillRandom(void* buffer, size_t size) {
    auto* bytes = static_cast<uint8_t*>(buffer);
    while (size > 0) {
        const size_t piece = std::min<size_t>(size, 256); // what the host gives without being interrupted
        [[maybe_unused]] const ssize_t got = ::getrandom(bytes, piece, 0);
        assert(got == static_cast<ssize_t>(piece));
        bytes += piece;
        size -= piece;
    }
}

template<size_t width>
static void setText(char (&field)[width], const char* text) {
    assert(std::strlen(text) == width);
    std::memcpy(field, text, width);
}

ManufacturingRecord newManufacturingRecord() {
    ManufacturingRecord record;
    std::memset(&record, 0xFF, sizeof record);

    // Locally administered, and not a group's: no maker's address is taken.
    fillRandom(record.mac_address, sizeof record.mac_address);
    record.mac_address[0] = static_cast<uint8_t>((record.mac_address[0] & ~1) | 2);
    fillRandom(record.random_seed, sizeof record.random_seed);

    char text[64];
    const uint8_t* mac = record.mac_address;
    std::snprintf(text, sizeof text, "%02X%02X%02X%02X%02X%02X", mac[0], mac[1], mac[2], mac[3], mac[4],
                  mac[5]);
    setText(record.manufacture_id, text);
    setText(record.card_number, text + 6);

    const std::time_t now = std::time(nullptr);
    std::tm today{};
    ::gmtime_r(&now, &today);
    std::strftime(text, sizeof text, "%Y%m%d", &today);
    setText(record.firmware_date, text);
    setText(record.configuration_date, text);
    const int week = std::clamp(today.tm_yday / 7 + 1, 1, 52);
    std::snprintf(text, sizeof text, "%02d%02d", 40 + today.tm_year % 100 % 60, week);
    setText(record.manufacture_date, text);
    setText(record.repair_date, text);

    setText(record.configuration_version, "01.00");
    setText(record.firmware_version, "01.00");
    record.repair_count = 0;
    record.manufacture_id_2 = 1;
    std::memset(record.card_information, 0, sizeof record.card_information);
    constexpr uint8_t this_model = 0x8D;
    record.card_id = this_model;
    record.layout_version = 1;
    return record;
}

std::array<uint8_t, provisioning_size> newProvisioning() {
    std::array<uint8_t, provisioning_size> material;
    fillRandom(material.data(), material.size());
    return material;
}

} // namespace kernel
