#include "datastore/flash/secure_data.h"

#include "datastore/crypto.h"
#include "datastore/dm.h"
#include "datastore/flash/secure_storage_file.h"
#include "datastore/log/log.h"
#include "platform/board_port.h"
#include "platform/io.h"
#include "platform/manufacturing.h"
#include "settings/network_port.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace vireo {

namespace {

constexpr int largest_buffer = 65535;
constexpr int digest_size = 32;
constexpr int material_rows = 16, material_row_size = 32;
constexpr LogCode report_no_seed = 0x65010001;

// The port's traffic counters differ from card to card and from moment to moment.
constexpr Key traffic_counters[] = {key_port_in_packets,       key_port_in_unicasts, key_port_in_non_unicasts,
                                    key_port_in_errors,        key_port_out_packets, key_port_out_unicasts,
                                    key_port_out_non_unicasts, key_port_out_errors};

uint8_t AESKey[digest_size];
bool key_ready = false;

void mix(uint8_t* into, const uint8_t* from, int count) {
    for (int i = 0; i < count; ++i)
        into[i] ^= from[i];
}

// Puts a storage with a fresh seed and nothing else into the sector. What was there had no seed of ours.
bool writeFreshSeed(uint8_t seed[seed_size]) {
    if (secUtils_initSeedKey(seed) != 0) return false;
    std::vector<uint8_t> sector(secure_storage_size);
    std::memcpy(sector.data(), secure_storage_tag, sizeof secure_storage_tag);
    std::memcpy(&sector[secure_storage_seed], seed, seed_size);
    const int file = open(secure_storage_path, open_read_write);
    if (file < 0) return false;
    const bool written = write(file, sector.data(), secure_storage_size) == secure_storage_size;
    close(file);
    return written;
}

} // namespace

int secUtils_SHA256(const void* data, int length, uint8_t digest[32]) {
    return length >= 0 && length <= largest_buffer && sha256(data, static_cast<size_t>(length), digest) ? 0
                                                                                                        : -1;
}

int secUtils_getMagicVal(uint32_t index, uint8_t digest[32]) {
    uint8_t material[provisioning_size];
    if (eztProvisioningRead(material) != 0) return -1;
    return secUtils_SHA256(material + index % material_rows * material_row_size, material_row_size, digest);
}

int secUtils_generateAesKey(const uint8_t seed[seed_size]) {
    uint8_t block[seed_size] = {}, second[digest_size];
    if (secUtils_SHA256(seed, seed_size, block) != 0 || secUtils_SHA256(block, sizeof block, second) != 0)
        return -1;
    uint8_t key[digest_size];
    std::memcpy(key, second, sizeof key);
    mix(key, second + 16, 16);

    uint8_t picked[6], digest[digest_size];
    for (int i = 0; i < 6; ++i)
        picked[i] = seed[seed[4 + i] & 63];
    if (secUtils_SHA256(picked, sizeof picked, digest) != 0) return -1;
    mix(key, digest, digest_size);
    if (secUtils_getMagicVal(key[31] & 15, digest) != 0) return -1;
    mix(key, digest, digest_size);
    if (secUtils_SHA256(key, sizeof key, AESKey) != 0) return -1;
    key_ready = true;
    return 0;
}

int secUtils_initSeedKey(uint8_t seed[seed_size]) {
    static uint32_t calls = 0;
    uint8_t address[6] = {};
    mfginfoGetMacAddr(address);
    if (secUtils_SHA256(address, sizeof address, seed) != 0 ||
        secUtils_SHA256(seed, digest_size, seed + digest_size) != 0)
        return -1;
    for (int round = 0; round < 5; ++round) {
        addToRandomPool(seed, seed_size);
        if (!randomBytes(seed, seed_size)) return -1;
    }
    uint32_t word;
    std::memcpy(&word, seed + 40, sizeof word);
    word += calls++;
    for (Key counter : traffic_counters)
        word += dmGetUint32D(counter, 0);
    std::memcpy(seed + 40, &word, sizeof word);
    return 0;
}

int secUtilsCryptoInit() {
    uint8_t start[secure_storage_seed + seed_size] = {};
    const int file = open(secure_storage_path, open_read_only);
    if (file < 0) return -1;
    const bool complete = read(file, start, sizeof start) == sizeof start;
    close(file);
    if (!complete) return 0;

    uint8_t* seed = start + secure_storage_seed;
    if (std::memcmp(start, secure_storage_tag, sizeof secure_storage_tag) != 0) {
        // An older storage gets its seed when the certificates are converted.
        if (std::memcmp(start, secure_storage_old_tag, sizeof secure_storage_old_tag) == 0) return 0;
        if (!writeFreshSeed(seed)) {
            logError(report_no_seed, "no key for stored settings: the secure storage cannot be written");
            return -1;
        }
    }
    return secUtils_generateAesKey(seed);
}

void secUtilsForgetKey() {
    key_ready = false;
}

bool secUtilsKeyReady() {
    return key_ready;
}

int secUtils_encryptData(const void* input, void* output, int length, int* output_length) {
    if (!key_ready || length < 0 || length > largest_buffer) return -1;
    return aes256Encrypt(AESKey, input, output, length, output_length) ? 0 : -1;
}

int secUtils_decryptData(const void* input, void* output, int length, int* output_length) {
    if (!key_ready || length < 0 || length > largest_buffer) return -1;
    return aes256Decrypt(AESKey, input, output, length, output_length) ? 0 : -1;
}

} // namespace vireo
