#include "webservices/identifier.h"

#include "datastore/crypto.h"
#include "datastore/dm.h"
#include "platform/letters.h"
#include "settings/device.h"

namespace vireo {

StationAddress stationAddress(Key key) {
    StationAddress address{};
    if (dmGetStruct(key, &address) < 0) address = {};
    return address;
}

std::string newIdentifier() {
    uint8_t random[10] = {};
    randomBytes(random, sizeof random);
    std::string digits = hexadecimal(random);
    for (const size_t hyphen : {8u, 13u, 18u})
        digits.insert(hyphen, 1, '-');
    const StationAddress own = stationAddress(key_default_mac_record);
    return digits + "-" + hexadecimal(std::span(own.bytes).first(6));
}

} // namespace vireo
