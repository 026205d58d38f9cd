#pragma once

// The saved form of the persistent keys, as bytes. All numbers are little-endian:
//
//     version (1) | used (2): bytes in all up to the end of the records | records
//     record: key (4) | number of instances (1) | for each: length (2), value
//
// A file of version 0x10 is just that. In version 0x11 everything after the version byte is encrypted, together
// with zeros up to the capacity of the storage.

#include "datastore/key.h"

#include <string>
#include <string_view>
#include <vector>

namespace vireo {

inline constexpr char plain_keys = 0x10, encrypted_keys = 0x11;

struct SavedKey {
    Key key;
    std::vector<std::string> values; // one for each instance
};

class KeyImage {
public:
    explicit KeyImage(int capacity);

    void append(Key key, const std::vector<std::string>& values);

    bool complete() const { return wanted_ <= int(image_.size()); } // everything found room
    int wanted() const { return wanted_; }
    std::string finish(); // the plain form, with zeros up to the capacity

private:
    void put(uint32_t number, int bytes);
    void put(std::string_view bytes);

    std::string image_;
    int wanted_ = 0; // bytes appended, whether they found room or not
};

// Reads a plain form that may be damaged: the records before the damage, and whether there was any. Of a key
// that occurs twice both records are given.
struct ParsedKeys {
    std::vector<SavedKey> keys;
    bool damaged = false;
};
ParsedKeys parseKeys(std::string_view image);

// What a wrong decryption gives can look like a few good records. So an image that was encrypted must be right
// to its last byte, or nothing of it is used.
ParsedKeys parseDecryptedKeys(std::string_view image);

} // namespace vireo
