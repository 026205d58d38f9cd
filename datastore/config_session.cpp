#include "datastore/dm.h"
#include "datastore/tm.h"
#include "datastore/typed_access.h"

#include <cstring>
#include <utility>

namespace vireo {

static tmSessionObject_t object(Key key, void* value, int length, int index) {
    return {key, dataTypeOf(key), value, length, dmNumObjects(key) > 1, index};
}

int SessionValues::set(Key key, const void* value, int length, int index) {
    tmSessionObject_t staged = object(key, const_cast<void*>(value), length, index);
    const int result = tmSet(session_, &staged);
    if (result != 0) error_ = refusal_ = result;
    return result;
}

int SessionValues::set(Key key, uint32_t value, int index) {
    return set(key, &value, sizeof value, index);
}

int SessionValues::set(Key key, const char* text, int index) {
    return set(key, text, strlen(text) + 1, index);
}

int SessionValues::get(Key key, void* buffer, int size, int index) {
    tmSessionObject_t wanted = object(key, buffer, size, index);
    const int result = tmGet(session_, &wanted);
    if (result < 0) error_ = result;
    return result;
}

int SessionValues::get(Key key, uint32_t* value, int index) {
    return get(key, value, sizeof *value, index);
}

uint32_t SessionValues::word(Key key, uint32_t otherwise, int index) {
    uint32_t value;
    return get(key, &value, index) < 0 ? otherwise : value;
}

int ConfigSession::commit(int* result) {
    int detail = 0;
    const int answer = tmCommit(std::exchange(session_, 0), &detail);
    if (answer != 0) error_ = detail < 0 ? detail : answer;
    if (result) *result = detail;
    return answer;
}

void ConfigSession::abort() {
    if (session_) tmAbort(std::exchange(session_, 0));
}

} // namespace vireo
