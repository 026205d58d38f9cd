#include "security/secure_storage.h"

#include "datastore/dm.h"
#include "datastore/flash/persistence.h"
#include "datastore/log/log.h"
#include "platform/errors.h"
#include "platform/io.h"
#include "platform/semaphore.h"
#include "security/certificates.h"
#include "security/secure_area.h"
#include "security/secure_storage_keys.h"

#include <span>

namespace vireo {

namespace {

constexpr LogCode report_lost = 0x5C000D90, report_no_write = 0x5C000D91, report_no_key = 0x5C000D92;

struct {
    bool ready = false;
    Seed seed;
    SecureItems items; // as they lie on flash
    Semaphore* lock = nullptr;
} storage;

std::string readSector() {
    std::string sector(secure_storage_size, 0);
    const int file = open(secure_storage_path, open_read_only);
    const int length = file < 0 ? 0 : read(file, sector.data(), secure_storage_size);
    if (file >= 0) close(file);
    sector.resize(static_cast<size_t>(std::max(length, 0)));
    return sector;
}

// The file system puts a whole sector in the place of the old one.
bool writeSector(const std::string& sector) {
    const int file = open(secure_storage_path, open_read_write);
    if (file < 0) return false;
    const bool written = write(file, sector.data(), secure_storage_size) == secure_storage_size;
    close(file);
    return written;
}

bool store(const Seed& seed, const SecureItems& items) {
    const auto sector = buildSector(seed, items);
    if (!sector || !writeSector(*sector)) {
        logError(report_no_write, "keys and certificates cannot be written to flash");
        return false;
    }
    storage.seed = seed;
    storage.items = items;
    return true;
}

// Settings are encrypted with the key that belongs to the seed, so another seed makes their saved file useless.
bool storeWithNewSeed(const SecureItems& items) {
    Seed seed;
    if (secUtils_initSeedKey(seed.data()) != 0 || secUtils_generateAesKey(seed.data()) != 0) {
        logError(report_no_key, "no key to encrypt certificates with");
        return false;
    }
    if (!store(seed, items)) {
        secUtilsForgetKey(); // nothing may be encrypted with a key that nobody can make again
        return false;
    }
    dmSaveNow();
    return true;
}

bool load() {
    const std::string sector = readSector();
    ParsedSector parsed = parseSector(sector);
    if (parsed.state == SectorState::good) {
        storage.seed = parsed.seed;
        storage.items = std::move(parsed.items);
        return true;
    }
    if (parsed.state == SectorState::damaged)
        logError(report_lost, "the stored keys and certificates are damaged and lost; make or import new ones");
    if (parsed.state != SectorState::old) parsed.items = takeLegacyItems();
    return parsed.has_seed && secUtilsKeyReady() ? store(parsed.seed, parsed.items)
                                                 : storeWithNewSeed(parsed.items);
}

std::string& itemIn(SecureItems& items, SecureItem item) {
    return items[static_cast<size_t>(item) - 1];
}

} // namespace

int getSecStoreDataObject(SecureItem item, std::string* value) {
    const SemaphoreLock lock(storage.lock);
    if (!storage.ready) return -1;
    *value = itemIn(storage.items, item);
    return static_cast<int>(value->size());
}

int getSecStoreLenLeft(SecureItem item) {
    const SemaphoreLock lock(storage.lock);
    if (!storage.ready) return -1;
    SecureItems without = storage.items;
    itemIn(without, item).clear();
    return roomBeside(without) + 1; // an empty item takes a byte itself
}

static int change(std::span<const SecureItemValue> values) {
    const auto refuse = [](int error) {
        errno = error;
        return -1;
    };
    const SemaphoreLock lock(storage.lock);
    if (!storage.ready) return refuse(error_dm_argument);
    SecureItems changed = storage.items;
    for (const auto& [item, value] : values)
        itemIn(changed, item) = value.size() < 2 || value[0] == 0 ? "" : value;
    if (changed == storage.items) return 0;
    if (roomBeside(changed) < 0) return refuse(error_dm_length);
    return store(storage.seed, changed) ? 0 : refuse(error_io);
}

int setSecStoreDataObject(SecureItem item, std::string_view value) {
    const SecureItemValue values[] = {{item, std::string(value)}};
    return change(values);
}

int setSecStoreItems(const std::vector<SecureItemValue>& values) {
    if (change(values) != 0) return -1;
    for (const auto& [item, value] : values)
        showChangedItem(item, value);
    return 0;
}

int createSecStorage() {
    constexpr int by_priority_safe_inheriting = 13;
    if (!storage.lock) storage.lock = semMCreate(by_priority_safe_inheriting);
    storage.ready = load();
    const bool created = createSecureStorageKeys();
    return storage.ready && created ? 0 : -1;
}

} // namespace vireo
