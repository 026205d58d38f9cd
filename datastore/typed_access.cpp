#include "datastore/typed_access.h"

#include "datastore/dm.h"
#include "platform/errors.h"

#include <cstring>

namespace vireo {

int dmGetTyped(Key key, uint32_t type, void* buffer, int size, int index) {
    switch (type) {
    case data_uint32:
        return dmGetUint32(key, static_cast<uint32_t*>(buffer), index);
    case data_string:
        return dmGetString(key, static_cast<char*>(buffer), size, index);
    case data_struct:
        if (isType(type_ip_address, key)) return dmGetIpAddr(key, static_cast<uint32_t*>(buffer), index);
        return dmGetStruct(key, buffer, size, index);
    case data_unicode:
        return dmGetUniCode(key, buffer, size, index);
    default:
        return fail(error_dm_argument);
    }
}

int dmSetTyped(Key key, uint32_t type, const void* value, int length, int index) {
    uint32_t word = 0;
    const bool word_wanted = type == data_uint32 || (type == data_struct && isType(type_ip_address, key));
    if (word_wanted && value) memcpy(&word, value, sizeof word);
    switch (type) {
    case data_uint32:
        return dmSetUint32(key, word, index);
    case data_string:
        return dmSetString(key, static_cast<const char*>(value), index);
    case data_struct:
        if (isType(type_ip_address, key)) return dmSetIpAddr(key, word, index);
        return dmSetStruct(key, value, length, index);
    case data_unicode:
        return dmSetUniCode(key, value, length, index);
    default:
        return fail(error_dm_argument);
    }
}

} // namespace vireo
