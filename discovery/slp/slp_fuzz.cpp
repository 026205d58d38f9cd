// Whatever arrives at port 427.

#include "discovery/slp/slp.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (const auto request = vireo::readSlpRequest({data, size}))
        vireo::isAnsweredBy(request->responders, 0x0100000A);
    return 0;
}
