#include "datastore/flash/persistent_keys.h"

#include "datastore/flash/saved_keys.h"
#include "datastore/flash/secure_data.h"
#include "datastore/log/log.h"
#include "platform/errors.h"
#include "platform/io.h"

#include <algorithm>

namespace vireo {

static constexpr int request_erase = 0xF0;

namespace {

class File {
public:
    File(const char* path, int flags) : descriptor_(open(path, flags)) {}
    ~File() {
        if (descriptor_ >= 0) close(descriptor_);
    }
    File(const File&) = delete;
    explicit operator bool() const { return descriptor_ >= 0; }
    operator int() const { return descriptor_; }

private:
    const int descriptor_;
};

} // namespace

PersKeyInfoMap::PersKeyInfoMap(StoreLock& lock, const char* path, int capacity)
    : path(path), lock_(lock), capacity_(capacity), one_writer_(semBCreate(0, 1)) {
    printf("\n ************* about to call secUtilsCryptoInit Outside ********* \n");
    printf("\n ************* about to call secUtilsCryptoInit Inside ********* \n");
    if (secUtilsCryptoInit() == 0) {
        printf("\n PersKeyInfoMap():: secUtilsCryptoInit SUCCESS\n");
    } else {
        printf("\n PersKeyInfoMap():: secUtilsCryptoInit FAILURE\n");
        logError(0x1307012B, "no storage key: settings can be neither read nor saved");
    }
}

PersKeyInfoMap::~PersKeyInfoMap() {
    semDelete(one_writer_);
}

// --------------------------------------------------------------------------------------------------- reading

std::string PersKeyInfoMap::readFile() const {
    File file(path, open_read_only);
    std::string content;
    if (!file) return content;
    content.resize(capacity_ + 1);
    int length = 0;
    while (length < int(content.size())) {
        const int count = read(file, &content[length], content.size() - length);
        if (count <= 0) break;
        length += count;
    }
    content.resize(length);
    return content;
}

static ParsedKeys decrypt(const std::string& content, int capacity) {
    if (int(content.size()) != capacity + 1) return {{}, true};
    std::string image(capacity + 16, 0);
    int length = 0;
    image[0] = plain_keys;
    const int result = secUtils_decryptData(content.data() + 1, image.data() + 1, capacity, &length);
    image.resize(capacity);
    ParsedKeys parsed = parseDecryptedKeys(image); // of a damaged file the rest may be whole
    parsed.damaged |= result < 0;
    return parsed;
}

void PersKeyInfoMap::readPersistenceFile() {
    const std::string content = readFile();
    if (content.empty()) return;
    ParsedKeys parsed{{}, true};
    if (content[0] == plain_keys) parsed = parseKeys(content);
    if (content[0] == encrypted_keys) parsed = decrypt(content, capacity_);
    if (parsed.damaged)
        logError(0x130702CE, "%s is damaged: %zu settings are whole, the others start from their defaults",
                 path, parsed.keys.size());
    for (SavedKey& saved : parsed.keys) {
        auto entry = std::make_unique<PersKeyInfo>(saved.key);
        entry->read(std::move(saved.values));
        keys.try_emplace(saved.key, std::move(entry));
    }
}

// --------------------------------------------------------------------------------------------------- writing

int PersKeyInfoMap::roomLeft() const {
    int room = KeyImage::room(capacity_);
    for (const auto& [key, entry] : keys)
        room -= KeyImage::sizeOf(entry->values());
    return room;
}

bool PersKeyInfoMap::save() {
    lock_.take();
    KeyImage image(capacity_);
    for (const auto& [key, entry] : keys)
        if (!image.append(key, entry->values()))
            logError(0x13070432, "key 0x%x is not saved: %s has no room for its %d bytes", key, path,
                     KeyImage::sizeOf(entry->values()));
    const uint32_t number = ++images_built_;
    dirty = false;
    lock_.give();

    SemaphoreLock one_at_a_time(one_writer_);
    if (number < image_written_) return true; // somebody who built a later image was faster
    has_failed = !writeFile(image.finish());
    if (has_failed)
        dirty = true;
    else
        image_written_ = number;
    return !has_failed;
}

// One write, since the file system replaces the whole file at once with each.
bool PersKeyInfoMap::writeFile(const std::string& image) const {
    std::string content(capacity_ + 16, 0);
    int length = 0;
    content[0] = encrypted_keys;
    // What is saved includes passwords: without a key it stays unsaved rather than readable.
    if (!secUtilsKeyReady() ||
        secUtils_encryptData(image.data() + 1, &content[1], capacity_ - 1, &length) < 0 ||
        length != capacity_) {
        logError(0x1307025A, "settings not saved: they cannot be encrypted");
        return false;
    }
    File file(path, open_read_write | open_create);
    if (!file || write(file, content.data(), capacity_ + 1) != capacity_ + 1) {
        logError(0x1307025B, "settings not saved: writing %s failed with error 0x%x", path, errno);
        return false;
    }
    return true;
}

int PersKeyInfoMap::informSFStoEraseSector() {
    File file(path, open_read_write | open_create);
    return file ? ioctl(file, request_erase) : 0;
}

void PersKeyInfoMap::coldReset(bool wipe) {
    std::vector<Key> created; // the functions of their owners may create and destroy keys while they are reset
    for (auto item = keys.begin(); item != keys.end();) {
        const bool forget = wipe || !isAlwaysPersistent(item->first);
        const bool was_created = item->second->wasCreated();
        if (forget && was_created) created.push_back(item->first);
        item = forget && !was_created ? keys.erase(item) : std::next(item);
    }
    for (const Key key : created)
        if (const auto item = keys.find(key); item != keys.end()) item->second->reset();
    dirty = true;
}

} // namespace vireo
