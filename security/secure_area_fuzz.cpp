// The secure storage's sector as a damaged flash leaves it.

#include "platform/bytes.h"
#include "platform/checksum.h"
#include "security/secure_area.h"

#include <algorithm>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace vireo;
    // In the old form, whose records are not encrypted, and with a right check word, so that the records are looked at.
    std::string sector(secure_storage_size, 0);
    std::copy_n(secure_storage_old_tag, sizeof secure_storage_old_tag, sector.begin());
    std::copy_n(data, std::min(size, sector.size() - secure_storage_seed),
                sector.begin() + secure_storage_seed);
    BlockChecksum check;
    crcbuf(&sector[secure_storage_seed], sector.size() - secure_storage_seed, &check);
    storeLittle32(&sector[secure_storage_check], check.value);
    parseSector(sector);
    parseSector(std::string(reinterpret_cast<const char*>(data), size));
    return 0;
}
