#pragma once

// The saved form of the persistent keys, as bytes. All numbers are little-endian:
//
//     version (1) | used (2): bytes in all up to the end of the records | records
//     record: key (4) | number of instances (1) | for each: length (2), value
//
// A file of version 0x10 is just that. In version 0x11 everything after the version byte is encrypted, up to the capacity of
// the storage. Behind the records, where older firmware has zeros and reads nothing, stand checksums, so that a damage costs
// no more than the records that it hit:
//
//     32 zeros | CRC-16 of each 64 bytes from the start to the end of the records (2 each) | CRC-16 of these (2)

#include "settings/key.h"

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

    static int room(int capacity);                             // for records, all in all
    static int sizeOf(const std::vector<std::string>& values); // of a record

    bool append(Key key, const std::vector<std::string>& values); // false: no room, and nothing appended
    std::string finish();                                         // the plain form, up to the capacity

private:
    void put(uint32_t number, int bytes);
    void put(std::string_view bytes);

    std::string image_;
    size_t used_ = 0;
};

// Reads a plain form that may be damaged: the records before the damage, and whether there was any. Of a key
// that occurs twice both records are given.
struct ParsedKeys {
    std::vector<SavedKey> keys;
    bool damaged = false;
};
ParsedKeys parseKeys(std::string_view image);

// Of an image that was encrypted all records that are whole. What a wrong decryption gives can look like a few good ones: without
// checksums it must be right to its end, or nothing of it is used.
ParsedKeys parseDecryptedKeys(std::string_view image);

} // namespace vireo
