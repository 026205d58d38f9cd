#include "startup/image_facts.h"

#include "datastore/dm.h"
#include "platform/build_info.h"
#include "platform/heap.h"
#include "platform/io.h"
#include "platform/symbols.h"
#include "startup/card_identity.h"

#include <cstring>

namespace vireo {

namespace {

constexpr struct {
    Key key;
    const char* (*text)();
} build_texts[] = {{key_build_view, get_build_view},
                   {key_build_date, get_build_date},
                   {key_build_time, get_build_time},
                   {key_build_options, get_build_options},
                   {key_build_comment, get_build_comment}};

int give(void* buffer, size_t bytes) {
    const auto word = static_cast<uint32_t>(bytes);
    std::memcpy(buffer, &word, sizeof word);
    return 0;
}
int getVrHWSysMem(void*, void* buffer, Key, int, int) {
    return give(buffer, heapUse().ever_allocated);
}
int getVrCurSysMem(void*, void* buffer, Key, int, int) {
    return give(buffer, heapUse().allocated);
}
int getVrFreeSysMem(void*, void* buffer, Key, int, int) {
    const HeapUse heap = heapUse();
    return give(buffer, heap.total - heap.allocated);
}

const ConsoleRoutine offer{"print_build_info", print_build_info};

} // namespace

int init_build_info() {
    int result = 0;
    for (const auto& [key, text] : build_texts) {
        auto* kept = const_cast<char*>(text()); // there is no set function
        const int size = static_cast<int>(std::strlen(kept)) + 1;
        if (dmCreateString(key, dmGetDefault, nullptr, nullptr, kept, size, kept) != 0) result = -1;
    }
    return result;
}

int createVrMemObjects() {
    int result = 0;
    constexpr struct {
        Key key;
        DmGetFunction get;
    } values[] = {{key_heap_ever_allocated, getVrHWSysMem},
                  {key_heap_allocated, getVrCurSysMem},
                  {key_heap_free, getVrFreeSysMem}};
    for (const auto& [key, get] : values)
        if (dmCreateUint32(key, get, nullptr, nullptr, 0, nullptr) != 0) result = -1;
    return result;
}

void print_build_info() {
    printf("\nOrvane Vireo Firmware for the %s Platform\n", get_build_cpu());
    printf("   View Name: %s \n", get_build_view());
    printf("   Build Revision: %s \n", dmGetText(cKeyVrFwRev).c_str());
    printf("   Build Date: %s \n", get_build_date());
    printf("   Build Time: %s \n", get_build_time());
    printf("   Build Options:%s \n", get_build_options());
    printf("   Build Comment:%s \n\n", get_build_comment());
}

} // namespace vireo
