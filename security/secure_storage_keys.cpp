#include "security/secure_storage_keys.h"

#include "datastore/dm.h"
#include "platform/errors.h"
#include "security/certificates.h"
#include "security/secure_storage.h"
#include "settings/certificates.h"

#include <cstring>

namespace vireo {

namespace {

bool isTrustedCa(std::string_view der) {
    return isTrustworthyCa(der, dmGetUint32D(key_ca_is_intermediate, 0));
}

struct ItemKey {
    Key key;
    SecureItem item;
    bool (*accepts)(std::string_view der);
    Key legacy_key;
    int legacy_size;
};
constexpr ItemKey item_keys[] = {
    {key_new_private_key, SecureItem::new_private_key, isPrivateKey, 0xA9430007, 2048},
    {key_new_certificate, SecureItem::new_certificate, isCertificate, 0, 0},
    {key_device_private_key, SecureItem::device_private_key, isPrivateKey, 0xA9430005, 2048},
    {key_device_certificate, SecureItem::device_certificate, isCertificate, 0xA9430023, 3584},
    {key_trusted_ca, SecureItem::trusted_ca, isTrustedCa, 0xA8430025, 3584},
};

const ItemKey* rowOf(Key key) {
    for (const ItemKey& row : item_keys)
        if (row.key == key) return &row;
    return nullptr;
}

// A zero byte at the start stands for no item.
std::string_view itemIn(const void* value, int length) {
    const std::string_view bytes(static_cast<const char*>(value), static_cast<size_t>(length));
    return bytes.empty() || bytes[0] == 0 ? std::string_view() : bytes;
}

// The device's certificate must be for its private key.
bool belongsToDevice(SecureItem item, std::string_view value) {
    std::string private_key;
    return item != SecureItem::device_certificate ||
           getSecStoreDataObject(SecureItem::device_private_key, &private_key) <= 0 ||
           certificateMatches(value, private_key);
}

// 0, or why the value cannot be stored. An empty one always can.
int obstacle(const ItemKey& row, std::string_view value) {
    // A running request may need the CA as it is; only the one that deletes it may change it.
    if (row.item == SecureItem::trusted_ca && dmGetUint32D(key_request_result, 0) == request_in_progress &&
        key_security_request.get().type != SecurityRequest::delete_ca)
        return error_dm_value;
    if (value.empty()) return 0;
    if (!row.accepts(value) || !belongsToDevice(row.item, value)) return error_dm_value;
    return static_cast<int>(value.size()) > getSecStoreLenLeft(row.item) ? error_dm_length : 0;
}

void rememberReplacedCa(const std::string& replaced) {
    const std::string print = sha1FingerPrint(replaced);
    dmSetUniCode(key_replaced_ca_fingerprint, print.c_str(), static_cast<int>(print.size()) + 1);
}

int getItem(void*, void* buffer, Key key, int size, int) {
    std::string value;
    if (getSecStoreDataObject(rowOf(key)->item, &value) < 0) {
        errno = error_dm_argument;
        return -1;
    }
    value.resize(std::max<size_t>(value.size(), 1)); // an empty item reads as a zero byte
    value.copy(static_cast<char*>(buffer), static_cast<size_t>(size));
    return 0;
}

// What is stored already always passes, as at start, when the key is created with it.
int validateItem(Key key, const void* value, int length) {
    const ItemKey& row = *rowOf(key);
    const std::string_view bytes = itemIn(value, length);
    std::string current;
    getSecStoreDataObject(row.item, &current);
    const int error = current == bytes ? 0 : obstacle(row, bytes);
    if (error) errno = error;
    return error ? -1 : 0;
}

int setItem(void*, const void* value, Key key, int length, int) {
    const ItemKey& row = *rowOf(key);
    const std::string_view bytes = itemIn(value, length);
    std::string current;
    getSecStoreDataObject(row.item, &current);
    if (current == bytes) return 0;
    if (setSecStoreDataObject(row.item, bytes) != 0) return -1;
    if (row.item == SecureItem::trusted_ca && !current.empty()) rememberReplacedCa(current);
    return 0;
}

} // namespace

bool createSecureStorageKeys() {
    bool created = true;
    for (const ItemKey& row : item_keys) {
        std::string initial;
        getSecStoreDataObject(row.item, &initial);
        initial.resize(std::max<size_t>(initial.size(), 1));
        created &= dmCreateUniCode(row.key, getItem, setItem, validateItem, initial.data(),
                                   static_cast<int>(initial.size()), largest_secure_item, nullptr) == 0;
    }
    static uint32_t address = 0x20000, length = secure_storage_size;
    created &=
        dmCreateUint32(key_secure_storage_address, dmGetDefault, nullptr, nullptr, address, &address) == 0;
    created &= dmCreateUint32(key_secure_storage_length, dmGetDefault, nullptr, nullptr, length, &length) == 0;
    return created;
}

void showChangedItem(SecureItem item, const std::string& value) {
    for (const ItemKey& row : item_keys)
        if (row.item == item)
            dmSetUniCode(row.key, value.empty() ? "" : value.data(),
                         std::max(1, static_cast<int>(value.size())));
}

SecureItems takeLegacyItems() {
    SecureItems items;
    for (const ItemKey& row : item_keys) {
        if (!row.legacy_key || dmKeepUniCode(row.legacy_key, "", 1, row.legacy_size) != 0) continue;
        std::string value(static_cast<size_t>(row.legacy_size), 0);
        const int length = dmGetUniCode(row.legacy_key, value.data(), row.legacy_size);
        value.resize(static_cast<size_t>(std::max(length, 0)));
        if (!value.empty() && value[0] != 0) items[static_cast<size_t>(row.item) - 1] = value;
        dmDestroy(row.legacy_key);
    }
    return items;
}

} // namespace vireo
