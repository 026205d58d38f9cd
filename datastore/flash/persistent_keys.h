#pragma once

// The persistent keys and their file. Keys read from the file wait for their owners to create them; those that
// nobody creates at this start are kept and saved all the same.

#include "datastore/flash/persistence.h"
#include "datastore/key_entry.h"
#include "datastore/store_lock.h"

#include <memory>
#include <string_view>
#include <unordered_map>

namespace vireo {

class PersKeyInfoMap {
public:
    PersKeyInfoMap(StoreLock& lock, const char* path, int capacity);
    ~PersKeyInfoMap();

    void readPersistenceFile();

    // Writes all keys: the file is then the old one or the new one, also after a power cut. False, and still
    // dirty, when it could not be written. The store can be used meanwhile.
    bool save();

    int roomLeft() const; // bytes by which values can still grow

    // Every key that is not always-persistent, or with `wipe` every key, loses its value: back to the initial
    // one when its owner has created it already.
    void coldReset(bool wipe);

    std::unordered_map<Key, std::unique_ptr<PersKeyInfo>> keys;
    const char* const path;
    bool dirty = false;
    bool has_failed = false; // the last save
    uint32_t access_control = dm_access_save;

    int informSFStoEraseSector();

private:
    std::string readFile() const;
    bool writeFile(const std::string& image) const;

    StoreLock& lock_;
    const int capacity_;
    Semaphore* one_writer_;
    uint32_t images_built_ = 0, image_written_ = 0;
};

} // namespace vireo
