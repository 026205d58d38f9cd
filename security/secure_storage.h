#pragma once

// The device's private keys and certificates. They lie in a flash sector of their own, encrypted, and survive everything but a
// wipe. Each change puts a whole new sector in the place of the old one, so a power cut leaves all items at their old or their
// new values. The functions here may be called by any task; the keys in settings/certificates.h are the way for services.

#include "settings/certificates.h"

#include <string>
#include <string_view>
#include <vector>

namespace vireo {

inline constexpr int largest_secure_item = 16347;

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
