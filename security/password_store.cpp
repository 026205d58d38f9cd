#include "security/password_store.h"

#include "datastore/crypto.h"
#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "net/ipconfig/addresses.h"
#include "net/ipconfig/parameters.h"
#include "settings/card.h"
#include "settings/names.h"
#include "settings/network_port.h"

#include <algorithm>
#include <cstring>

namespace vireo {

namespace {

constexpr int longest_password = 16, seed_size = 64, key_size = 32;
constexpr int clear_size = 31, encrypted_size = 32; // padding makes the difference
constexpr LogCode report_unreadable = 0x5C000D93, report_not_kept = 0x5C000D94;
bool is_restoring = false;

bool isEmpty(const uint8_t* bytes, size_t size) {
    return std::all_of(bytes, bytes + size, [](uint8_t byte) { return byte == 0; });
}

bool makeSeed(uint8_t seed[seed_size]) {
    uint8_t random[seed_size];
    if (!randomBytes(random, sizeof random)) return false;
    for (const Key counter :
         {key_port_in_packets, key_port_in_octets, key_port_out_packets, key_port_out_octets}) {
        const uint32_t count = dmGetUint32D(counter, 0);
        addToRandomPool(&count, sizeof count);
    }
    return sha512(random, sizeof random, seed) && dmSetStruct(key_password_seed, seed, seed_size) >= 0;
}

// From the seed and from what is this device's own. The same again after each start.
bool deviceKey(uint8_t key[key_size], bool may_make_seed) {
    if (dmGetStruct(key_password_key, key, key_size) == key_size && !isEmpty(key, key_size)) return true;
    struct {
        uint8_t seed[seed_size] = {}, station[6] = {};
        char part_number[8] = {};
    } from;
    dmGetStruct(key_password_seed, from.seed, seed_size);
    if (isEmpty(from.seed, seed_size) && (!may_make_seed || !makeSeed(from.seed))) return false;
    dmGetStruct(key_port_factory_address, from.station, sizeof from.station);
    dmGetText(cKeyVrPartNum).copy(from.part_number, sizeof from.part_number);
    return sha256(&from, sizeof from, key) && dmSetStruct(key_password_key, key, key_size) >= 0;
}

int keep(Key where, std::string_view text) {
    uint8_t key[key_size], clear[clear_size] = {}, encrypted[encrypted_size] = {};
    int length = 0;
    if (text.size() > longest_password) return -1;
    text.copy(reinterpret_cast<char*>(clear), sizeof clear);
    const bool is_done =
        text.empty() || (deviceKey(key, true) && aes256Encrypt(key, clear, encrypted, clear_size, &length));
    if (is_done && dmSetStruct(where, encrypted, sizeof encrypted) >= 0) return 0;
    logError(report_not_kept, "the administrator's password could not be kept");
    return -1;
}

std::optional<std::string> find(Key where) {
    uint8_t key[key_size], encrypted[encrypted_size] = {}, clear[encrypted_size + 16] = {};
    int length = 0;
    dmGetStruct(where, encrypted, sizeof encrypted);
    if (isEmpty(encrypted, sizeof encrypted)) return "";
    if (!deviceKey(key, false) || !aes256Decrypt(key, encrypted, clear, encrypted_size, &length)) return {};
    const auto* text = reinterpret_cast<const char*>(clear);
    return std::string(text, strnlen(text, longest_password));
}

// A password that cannot be read is none that anybody could type; a new one, or none, replaces it.
int readPassword(void*, void* value, Key, int length, int) {
    std::optional<std::string> password = eplPasswordGet();
    if (!password) {
        static bool is_said = false;
        if (!std::exchange(is_said, true))
            logError(report_unreadable,
                     "the administrator's password cannot be read: nobody is let in until the "
                     "security settings are restored at the printer's panel");
        char nobody_knows[longest_password];
        randomBytes(nobody_knows, sizeof nobody_knows);
        for (char& byte : nobody_knows)
            byte = static_cast<char>('!' + static_cast<unsigned char>(byte) % 90);
        password.emplace(nobody_knows, sizeof nobody_knows);
    }
    const int size = static_cast<int>(password->size()) + 1;
    if (value && length > 0) {
        auto* text = static_cast<char*>(value);
        const size_t copied = password->copy(text, static_cast<size_t>(length - 1));
        text[copied] = 0;
    }
    return size;
}

int writePassword(void*, const void* value, Key, int length, int) {
    const auto* text = static_cast<const char*>(value);
    const size_t size = strnlen(text, static_cast<size_t>(std::max(length, 0)));
    if (is_restoring && size == 0) return 0;
    return eplPasswordSet({text, size});
}

bool isPassword(const SettingValue& value) {
    return tcpMgrValidatePassword(value.text());
}

constexpr SettingFacts settings[] = {
    {.key = key_encrypted_password, .size = encrypted_size},
    {.key = key_common_password, .size = encrypted_size},
    {.key = key_password_seed, .size = seed_size},
    {.key = key_password_key, .size = key_size},
    {.key = key_admin_password,
     .size = longest_password + 1,
     .accepts = isPassword,
     .set = writePassword,
     .get = readPassword,
     .kept_elsewhere = true,
     .owned = true},
};

} // namespace

int eplPasswordSet(std::string_view text) {
    return keep(key_encrypted_password, text);
}
std::optional<std::string> eplPasswordGet() {
    return find(key_encrypted_password);
}
std::optional<std::string> commonPassword() {
    return find(key_common_password);
}
int setCommonPassword(std::string_view text) {
    return keep(key_common_password, text);
}

// What older firmware has saved in the clear moves into the store, and what comes back as empty clears nothing.
int createPassword() {
    is_restoring = true;
    const int result = keepIpv4Settings(settings);
    is_restoring = false;
    // The data store learns the length of what is there.
    if (const auto password = eplPasswordGet(); password && !password->empty())
        dmSetString(key_admin_password, password->c_str());
    return result;
}

} // namespace vireo
