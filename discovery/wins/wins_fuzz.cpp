// Whatever arrives at port 137.

#include "discovery/wins/wins.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (const auto message = vireo::readWinsMessage({data, size}))
        vireo::winsNotFound(message->xid, message->name);
    return 0;
}
