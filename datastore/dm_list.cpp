#include "datastore/data_manager.h"
#include "platform/errors.h"

namespace vireo {

int dmListCreate(DmList** list) {
    if (!data_manager) return fail(error_dm_not_initialised);
    if (!list) return fail(error_dm_null);
    *list = new DmList;
    data_manager->lists.insert(*list);
    return 0;
}

// A list that was destroyed, or never made, is found by its address alone.
static bool exists(DmList* list) {
    if (!data_manager) return fail(error_dm_not_initialised), false;
    if (!data_manager->lists.contains(list)) return fail(error_dm_no_list), false;
    return true;
}

int dmListDestroy(DmList* list) {
    if (!exists(list)) return -1;
    data_manager->lists.erase(list);
    delete list;
    return 0;
}

static int add(Key type, DmList* list, Key key, void* buffer, int size, int index) {
    if (!exists(list)) return -1;
    if (!isType(type, key)) return fail(error_dm_type);
    list->items.push_back({key, buffer, size, index});
    return 0;
}

int dmListAddUint32(DmList* list, Key key, uint32_t* value, int index) {
    return add(type_uint32, list, key, value, sizeof *value, index);
}
int dmListAddIpAddr(DmList* list, Key key, uint32_t* address, int index) {
    return add(type_ip_address, list, key, address, sizeof *address, index);
}
int dmListAddString(DmList* list, Key key, char* buffer, int size, int index) {
    return add(type_string, list, key, buffer, size, index);
}
int dmListAddStruct(DmList* list, Key key, void* buffer, int size, int index) {
    return add(type_struct, list, key, buffer, size, index);
}
int dmListAddUniCode(DmList* list, Key key, void* buffer, int size, int index) {
    return add(type_unicode, list, key, buffer, size, index);
}
int dmListAdd(DmList* list, Key key, uint32_t* value, int index) {
    return isType(type_ip_address, key) ? dmListAddIpAddr(list, key, value, index)
                                        : dmListAddUint32(list, key, value, index);
}
int dmListAdd(DmList* list, Key key, char* buffer, int size, int index) {
    return dmListAddString(list, key, buffer, size, index);
}
int dmListAdd(DmList* list, Key key, void* buffer, int size, int index) {
    return isType(type_unicode, key) ? dmListAddUniCode(list, key, buffer, size, index)
                                     : dmListAddStruct(list, key, buffer, size, index);
}

int dmListSet(DmList* list, int* count) {
    int succeeded = 0, result = -1;
    if (exists(list)) {
        Dm::Access access(*data_manager);
        result = data_manager->dmListSet(*list, succeeded);
    }
    if (count) *count = succeeded;
    return result;
}

int dmListGet(DmList* list, int* count) {
    int succeeded = 0, result = -1;
    if (exists(list)) {
        Dm::Access access(*data_manager);
        result = 0;
        for (const DmList::Item& item : list->items) {
            const KeyInfoEntry* entry = data_manager->find(item.key);
            if (entry && entry->dmGet(item.buffer, item.size, item.index) >= 0)
                ++succeeded;
            else
                result = -1;
        }
    }
    if (count) *count = succeeded;
    return result;
}

} // namespace vireo
