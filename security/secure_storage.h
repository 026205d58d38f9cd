#pragma once

// The device's private keys and certificates. They lie in a flash sector of their own, encrypted, and survive everything but a
// wipe. Each change puts a whole new sector in the place of the old one, so a power cut leaves all items at their old or their
// new values. The functions here may be called by any task; the keys below are the way for services.

#include "datastore/key.h"

#include <string>
#include <string_view>
#include <vector>

namespace vireo {

// Keys and certificates in DER; the device's certificate must be for its private key, so that is written first. Empty (a zero byte) when there is none. At most 16,347 bytes, and together what fits the sector.
inline constexpr Key key_device_private_key = 0x68430005, key_device_certificate = 0x68430023;
inline constexpr Key key_new_private_key = 0x68430007,
                     key_new_certificate = 0x68430024; // of a request that goes on
inline constexpr Key key_trusted_ca = 0x68430025;
inline constexpr int largest_secure_item = 16347;

// SHA-1 in 40 hexadecimal digits of the trusted CA that was replaced last; kept when whoever owns that key has created it.
inline constexpr Key key_replaced_ca_fingerprint = 0x2843001B;

inline constexpr Key key_secure_storage_address = 0x08430026,
                     key_secure_storage_length = 0x08430027; // read-only

enum class SecureItem {
    new_private_key = 1,
    new_certificate,
    device_private_key,
    device_certificate,
    trusted_ca
};

// The length, 0 for an empty item, -1 when the storage could not be read at start.
int getSecStoreDataObject(SecureItem item, std::string* value);

// 0, or -1 with the old value kept: `errno` error_dm_length when there is no room, error_io when it could not be written.
[[nodiscard]] int setSecStoreDataObject(SecureItem item, std::string_view value);

// The same for several items in one write, so that a key and its certificate change together or not at all. Tells the followers
// of their keys.
struct SecureItemValue {
    SecureItem item;
    std::string value;
};
int setSecStoreItems(const std::vector<SecureItemValue>& values);

int getSecStoreLenLeft(SecureItem item); // the longest value that has room; -1 as above

// Start-up only, after the data store: reads the storage, or makes an empty one, and creates the keys. 0, or -1 when there is
// nowhere to store anything; then the keys refuse every value.
int createSecStorage();

} // namespace vireo
