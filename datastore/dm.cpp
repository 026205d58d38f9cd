#include "datastore/dm.h"

#include "datastore/data_manager.h"
#include "datastore/dm_console.h"
#include "platform/errors.h"
#include "platform/symbols.h"
#include "settings/setting.h"

#include <cstring>

namespace vireo {

// The store, or null with `errno` when it is not there, or when the key has another type.
static Dm* storeFor(Key type, Key key) {
    if (!data_manager)
        errno = error_dm_not_initialised;
    else if (!isType(type, key))
        errno = error_dm_type;
    else
        return data_manager;
    return nullptr;
}

static int textLength(const char* text) {
    return text ? strlen(text) + 1 : 0;
}

// -------------------------------------------------------------------------------------------------- creating

static int create(Key type, const Dm::Creation& creation) {
    Dm* dm = storeFor(type, creation.key);
    return dm ? dm->dmCreate(creation) : -1;
}

int dmCreateUint32(Key key, DmGetFunction get, DmSetFunction set, DmValidateFunction validate, uint32_t initial,
                   void* context, int count) {
    return create(type_uint32,
                  {key, {get, set, validate, context, sizeof initial}, &initial, sizeof initial, count});
}

int dmCreateIpAddr(Key key, DmGetFunction get, DmSetFunction set, DmValidateFunction validate, uint32_t initial,
                   void* context, int count) {
    return create(type_ip_address,
                  {key, {get, set, validate, context, sizeof initial}, &initial, sizeof initial, count});
}

int dmCreateString(Key key, DmGetFunction get, DmSetFunction set, DmValidateFunction validate,
                   const char* initial, int max_size, void* context, int count) {
    if (!initial) initial = "";
    return create(type_string,
                  {key, {get, set, validate, context, max_size}, initial, textLength(initial), count});
}

int dmCreateStruct(Key key, DmGetFunction get, DmSetFunction set, DmValidateFunction validate,
                   const void* initial, int length, void* context, int count) {
    return create(type_struct, {key, {get, set, validate, context, length}, initial, length, count});
}

int dmCreateUniCode(Key key, DmGetFunction get, DmSetFunction set, DmValidateFunction validate,
                    const void* initial, int length, int max_size, void* context, int count) {
    return create(type_unicode, {key, {get, set, validate, context, max_size}, initial, length, count});
}

int dmKeepUint32(Key key, uint32_t initial, DmValidateFunction validate, int count) {
    return create(type_uint32, {key, {.validate = validate, .max_size = 4}, &initial, 4, count, true});
}

int dmKeepIpAddr(Key key, uint32_t initial, DmValidateFunction validate, int count) {
    return create(type_ip_address, {key, {.validate = validate, .max_size = 4}, &initial, 4, count, true});
}

int dmKeepString(Key key, const char* initial, int max_size, DmValidateFunction validate, int count) {
    if (!initial) initial = "";
    return create(
        type_string,
        {key, {.validate = validate, .max_size = max_size}, initial, textLength(initial), count, true});
}

int dmKeepStruct(Key key, const void* initial, int length, DmValidateFunction validate, int count) {
    return create(type_struct, {key, {.validate = validate, .max_size = length}, initial, length, count, true});
}

int dmKeepUniCode(Key key, const void* initial, int length, int max_size, DmValidateFunction validate,
                  int count) {
    return create(type_unicode,
                  {key, {.validate = validate, .max_size = max_size}, initial, length, count, true});
}

int dmDestroy(Key key) {
    return data_manager ? data_manager->dmDestroy(key) : fail(error_dm_not_initialised);
}

// --------------------------------------------------------------------------------------------------- reading

static int get(Key type, Key key, void* buffer, int size, int index) {
    Dm* dm = storeFor(type, key);
    if (!dm) return -1;
    if (size < 0 || (isPersistent(key) && size > largest_persistent_value)) return fail(error_dm_length);
    Dm::Access access(*dm);
    const KeyInfoEntry* entry = dm->find(key);
    return entry ? entry->dmGet(buffer, size, index) : -1;
}

int dmGetUint32(Key key, uint32_t* value, int index) {
    return get(type_uint32, key, value, sizeof *value, index);
}
int dmGetIpAddr(Key key, uint32_t* address, int index) {
    return get(type_ip_address, key, address, sizeof *address, index);
}
int dmGetString(Key key, char* buffer, int size, int index) {
    return get(type_string, key, buffer, size, index);
}
int dmGetStruct(Key key, void* buffer, int size, int index) {
    return get(type_struct, key, buffer, size, index);
}
int dmGetUniCode(Key key, void* buffer, int size, int index) {
    return get(type_unicode, key, buffer, size, index);
}

int dmGet(Key key, uint32_t* value, int index) {
    return isType(type_ip_address, key) ? dmGetIpAddr(key, value, index) : dmGetUint32(key, value, index);
}
int dmGet(Key key, char* buffer, int size, int index) {
    return dmGetString(key, buffer, size, index);
}
int dmGet(Key key, void* buffer, int size, int index) {
    return isType(type_unicode, key) ? dmGetUniCode(key, buffer, size, index)
                                     : dmGetStruct(key, buffer, size, index);
}

uint32_t dmGetUint32D(Key key, uint32_t otherwise, int index) {
    uint32_t value;
    return dmGetUint32(key, &value, index) < 0 ? otherwise : value;
}

std::string dmGetText(Key key, int index) {
    const int size = std::min(dmKeyMaxSize(key), largest_persistent_value);
    std::string text(std::max(size, 1), 0);
    if (dmGetString(key, text.data(), text.size(), index) < 0) return "";
    text.resize(strnlen(text.data(), text.size()));
    return text;
}

// --------------------------------------------------------------------------------------------------- writing

static int set(Key type, Key key, const void* value, int length, int index) {
    Dm* dm = storeFor(type, key);
    return dm ? dm->dmSet(key, value, length, index) : -1;
}

int dmSetUint32(Key key, uint32_t value, int index) {
    return set(type_uint32, key, &value, sizeof value, index);
}
int dmSetIpAddr(Key key, uint32_t address, int index) {
    return set(type_ip_address, key, &address, sizeof address, index);
}
int dmSetString(Key key, const char* text, int index) {
    return set(type_string, key, text, textLength(text), index);
}
int dmSetStruct(Key key, const void* value, int length, int index) {
    return set(type_struct, key, value, length, index);
}
int dmSetUniCode(Key key, const void* value, int length, int index) {
    return set(type_unicode, key, value, length, index);
}

int dmSet(Key key, uint32_t value, int index) {
    return isType(type_ip_address, key) ? dmSetIpAddr(key, value, index) : dmSetUint32(key, value, index);
}
int dmSet(Key key, const char* text, int index) {
    return dmSetString(key, text, index);
}
int dmSet(Key key, const void* value, int length, int index) {
    return isType(type_unicode, key) ? dmSetUniCode(key, value, length, index)
                                     : dmSetStruct(key, value, length, index);
}

int dmIncrement(Key key, int delta, int index) {
    return data_manager ? data_manager->dmIncrement(key, delta, index) : fail(error_dm_not_initialised);
}

// ------------------------------------------------------------------------------------------------ validating

static int validate(Key type, Key key, const void* value, int length) {
    Dm* dm = storeFor(type, key);
    if (!dm) return -1;
    if (!value) return fail(error_dm_null);
    Dm::Access access(*dm);
    const KeyInfoEntry* entry = dm->find(key);
    if (!entry) return -1;
    if (isType(type_struct, key) && length != entry->owner().max_size) return fail(error_dm_length);
    return entry->dmValidate(value, length);
}

int dmValidateUint32(Key key, uint32_t value) {
    return validate(type_uint32, key, &value, sizeof value);
}
int dmValidateIpAddr(Key key, uint32_t address) {
    return validate(type_ip_address, key, &address, sizeof address);
}
int dmValidateString(Key key, const char* text) {
    return validate(type_string, key, text, textLength(text));
}
int dmValidateStruct(Key key, const void* value, int length) {
    return validate(type_struct, key, value, length);
}
int dmValidateUniCode(Key key, const void* value, int length) {
    return validate(type_unicode, key, value, length);
}
int dmValidate(Key key, uint32_t value) {
    return isType(type_ip_address, key) ? dmValidateIpAddr(key, value) : dmValidateUint32(key, value);
}
int dmValidate(Key key, const char* text) {
    return dmValidateString(key, text);
}
int dmValidate(Key key, const void* value, int length) {
    return isType(type_unicode, key) ? dmValidateUniCode(key, value, length)
                                     : dmValidateStruct(key, value, length);
}

// ------------------------------------------------------------------------------------------------ about a key

// What `ask` answers for the key's entry, or -1.
template<class Question>
static int about(Key key, Question ask) {
    if (!data_manager) return fail(error_dm_not_initialised);
    const KeyInfoEntry* entry = data_manager->find(key);
    return entry ? ask(*entry) : -1;
}

int dmGetLength(Key key, int* length, int index) {
    return about(key, [=](const KeyInfoEntry& entry) {
        if (!length) return fail(error_dm_null);
        if (index < 0 || index >= entry.count()) return fail(error_dm_index);
        *length = entry.length(index);
        return 0;
    });
}

int dmKeyMaxSize(Key key) {
    return about(key, [](const KeyInfoEntry& entry) { return entry.owner().max_size; });
}

int dmNumObjects(Key key) {
    return about(key, [](const KeyInfoEntry& entry) { return entry.count(); });
}

void* dmGetContext(Key key) {
    void* context = nullptr;
    about(key, [&](const KeyInfoEntry& entry) { return context = entry.owner().context, 0; });
    return context;
}

int dmCheckPersKey(Key key) {
    if (!data_manager) return fail(error_dm_not_initialised);
    return data_manager->lookup(key) ? fail(error_dm_key_exists) : 0;
}

// ------------------------------------------------------------------------------------------------------ life

int dmInit(int start_type, int mode) {
    if (data_manager) return fail(error_dm_initialised);
    new Dm(start_type, mode);
    return 0;
}

int dmShutdown() {
    if (!data_manager) return fail(error_dm_not_initialised);
    delete data_manager;
    return 0;
}

int dmModTest() {
    return data_manager ? 0 : fail(error_dm_not_initialised);
}

int dmSemMGiveForce() {
    if (!data_manager) return fail(error_dm_not_initialised);
    data_manager->lock.giveForce();
    return 0;
}

void tDmFileOps_release() {
    if (data_manager) data_manager->writer.release();
}

int dmFileOpsShutdown() {
    return data_manager ? data_manager->writer.shutdown() : fail(error_dm_not_initialised);
}

int dmSaveNow() {
    if (!data_manager) return fail(error_dm_not_initialised);
    return data_manager->persistent.save() ? 0 : -1;
}

static const ConsoleRoutine offers[] = {
    {"dmNew", dmNew},
    {"dmPrint", dmPrint},
    {"dmSetFromString", dmSetFromString},
    {"dmIncrement", dmIncrement},
    {"dmKeys", dmKeys},
    {"dmSaved", dmSaved},
    {"dmWatch", dmWatch},
};

// -------------------------------------------------------------------------------------------- for settings by name

namespace setting_store {

bool has(Key key, int index) {
    int length;
    return dmGetLength(key, &length, index) == 0;
}
bool read(Key key, uint32_t* word, int index) {
    return dmGet(key, word, index) > 0;
}
bool read(Key key, void* record, int size, int index) {
    return dmGetStruct(key, record, size, index) > 0;
}
std::string readText(Key key, int index) {
    return dmGetText(key, index);
}
int write(Key key, uint32_t word, int index) {
    return dmSet(key, word, index);
}
int write(Key key, const void* record, int size, int index) {
    return dmSetStruct(key, record, size, index);
}
int write(Key key, const std::string& text, int index) {
    return dmSetString(key, text.c_str(), index);
}

} // namespace setting_store

} // namespace vireo
