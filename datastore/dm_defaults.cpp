// The plain functions of a key: copying between the caller and the owner's variable.

#include "datastore/dm.h"
#include "platform/errors.h"

#include <algorithm>
#include <cstring>

namespace vireo {

static void copyText(char* to, const char* from, int room) {
    if (room <= 0) return;
    const size_t length = strnlen(from, room - 1);
    memmove(to, from, length);
    to[length] = 0;
}

static int copy(void* to, const void* from, Key key, int length, int error) {
    switch (dmKeyType(key)) {
    case type_uint32:
    case type_ip_address:
        memcpy(to, from, sizeof(uint32_t));
        return 0;
    case type_string:
        copyText(static_cast<char*>(to), static_cast<const char*>(from), length);
        return 0;
    case type_struct:
    case type_unicode:
        memmove(to, from, length);
        return 0;
    default:
        return fail(error);
    }
}

// Where instance `index` lies in an array of values.
static void* slot(void* array, Key key, int index) {
    const int size = isWord(key) ? int(sizeof(uint32_t)) : dmKeyMaxSize(key);
    return static_cast<char*>(array) + size_t(index) * size;
}

int dmGetDefault(void* context, void* buffer, Key key, int size, int index) {
    if (index != 0) return fail(error_dm_index);
    if (!context) return fail(error_dm_argument);
    return copy(buffer, context, key, size, error_dm_set_failed);
}

int dmSetDefault(void* context, const void* value, Key key, int length, int index) {
    if (index != 0) return fail(error_dm_index);
    if (!context) return fail(error_dm_argument);
    return copy(context, value, key, length, error_dm_set_failed);
}

int dmGetDefaultArray(void* context, void* buffer, Key key, int size, int index) {
    if (!context) return fail(error_dm_argument);
    return copy(buffer, slot(context, key, index), key, size, error_dm_get_failed);
}

int dmSetDefaultArray(void* context, const void* value, Key key, int length, int index) {
    if (!context) return fail(error_dm_argument);
    return copy(slot(context, key, index), value, key, length, error_dm_get_failed);
}

int dmValDefault(Key, const void*) {
    return 0;
}

} // namespace vireo
