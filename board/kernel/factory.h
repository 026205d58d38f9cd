#pragma once

// What the factory writes into a new card's manufacturing record: who this card is.

#include <array>
#include <cstddef>
#include <cstdint>

namespace kernel {

// Texts are not ended by a zero byte; dates are of the form YYYYMMDD unless said otherwise.
struct ManufacturingRecord {
    uint8_t unused[190];
    uint8_t repair_count;
    uint8_t manufacture_id_2;
    char repair_date[4]; // as the next
    uint8_t card_information[2];
    char manufacture_date[4]; // year and week; years from 2000 on begin with "4"
    char configuration_version[5];
    char firmware_version[5];
    uint8_t card_id;
    char configuration_date[8];
    char firmware_date[8];
    char card_number[6];
    uint8_t before_seed[2];
    uint8_t random_seed[1024];
    char manufacture_id[12];
    uint8_t mac_address[6];
    uint8_t layout_version;
};
static_assert(sizeof(ManufacturingRecord) == 1280);

// A record with an address and a seed of its own, made today.
ManufacturingRecord newManufacturingRecord();

// Key material that belongs to one card alone. What the card stores is encrypted with it among other things.
inline constexpr size_t provisioning_size = 512;
std::array<uint8_t, provisioning_size> newProvisioning();

} // namespace kernel
