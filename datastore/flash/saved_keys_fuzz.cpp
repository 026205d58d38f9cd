#include "datastore/flash/saved_keys.h"

#include <cstdlib>

using namespace vireo;

// What can be read is written back to the same bytes, as far as they were read.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view image(reinterpret_cast<const char*>(data), size);
    const ParsedKeys parsed = parseKeys(image);
    constexpr size_t header = 3, room_for_checksums = 100;
    KeyImage again(static_cast<int>(2 * size + room_for_checksums));
    size_t length = 0;
    for (const SavedKey& key : parsed.keys) {
        if (!again.append(key.key, key.values)) abort();
        length += static_cast<size_t>(KeyImage::sizeOf(key.values));
    }
    if (length > 0 && image.substr(header, length) != again.finish().substr(header, length)) abort();
    parseDecryptedKeys(image);
    return 0;
}
