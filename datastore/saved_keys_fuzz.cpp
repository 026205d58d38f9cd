#include "datastore/saved_keys.h"

#include <cstdlib>

using namespace vireo;

// What can be read is written back to the same bytes, as far as they were read.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view image(reinterpret_cast<const char*>(data), size);
    const ParsedKeys parsed = parseKeys(image);
    KeyImage again(size);
    for (const SavedKey& key : parsed.keys)
        again.append(key.key, key.values);
    const std::string written = again.finish();
    const size_t used = again.wanted();
    if (!parsed.keys.empty() && image.substr(3, used - 3) != std::string_view(written).substr(3, used - 3))
        abort();
    parseDecryptedKeys(image);
    return 0;
}
