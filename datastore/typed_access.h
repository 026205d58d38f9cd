#pragma once

// Values by a type that the caller names, for those who learn only at run time what a key holds: sessions, and programs of the
// older API. All others use the functions of datastore/dm.h.

#include "settings/key.h"

namespace vireo {

enum qvDatatype_t : uint32_t { data_uint32, data_string, data_struct /* also addresses */, data_unicode };

constexpr uint32_t dataTypeOf(Key key) {
    switch (dmKeyType(key)) {
    case type_uint32:
        return data_uint32;
    case type_string:
        return data_string;
    case type_unicode:
        return data_unicode;
    default:
        return data_struct;
    }
}

// As `dmGetStruct` and `dmSetStruct`. An unknown type fails with error_dm_argument.
int dmGetTyped(Key key, uint32_t type, void* buffer, int size, int index);
int dmSetTyped(Key key, uint32_t type, const void* value, int length, int index);

} // namespace vireo
