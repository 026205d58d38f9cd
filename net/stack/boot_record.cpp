#include "net/stack/boot_record.h"

#include "platform/io.h"

#include <cstdio>
#include <cstring>
#include <initializer_list>

namespace vireo {

BootRecord sysBootParams;

const char* bootStringToStruct(const char* text, BootRecord* record) {
    *record = {};
    std::snprintf(record->device, sizeof record->device, "rtlcp");
    std::snprintf(record->host_name, sizeof record->host_name, "host");
    std::snprintf(record->target_name, sizeof record->target_name, "vxTarget");
    return text + std::strlen(text);
}

int usrBootLineParse(const char* text) {
    BootRecord record;
    bootStringToStruct(text ? text : "", &record);
    struct Default {
        char* field;
        const char *value, *shown;
    };
    for (const Default& it : {Default{record.host_name, "bootHost", "Host Name: %s \n"},
                              Default{record.target_name, "vxTarget", "Target Name: %s \n"},
                              Default{record.user, "target", "User: %s \n"}}) {
        if (it.field[0]) continue;
        std::snprintf(it.field, sizeof record.user, "%s", it.value);
        printf(it.shown, it.field);
    }
    sysBootParams = record;
    return 0;
}

} // namespace vireo
