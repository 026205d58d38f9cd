#include "board/kernel/kernel.h"
#include "datastore/dm.h"
#include "datastore/nm.h"
#include "platform/device.h"
#include "security/certificate_settings.h"
#include "security/proxy_connection.h"
#include "settings/addresses.h"

using namespace vireo;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping}); // hashing a password runs beside the card
    vxwIfaceInit();
    vxwDriverIfaceInit();
    vxwInit();
    nmInit();
    dmInit(1, dm_mode_no_writer);
    dmKeepIpAddr(key_ip_address, 0x0A00020F);
    return createCertificateSettings();
}

// Chunks of records from an application, as long as nothing is connected: the first byte of each is its length.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ProxyTrust trust;
    ProxyConnection connection(-1, trust);
    std::string_view rest(reinterpret_cast<const char*>(data), size);
    while (!rest.empty()) {
        const size_t length = std::min<size_t>(static_cast<uint8_t>(rest[0]) + 1, rest.size());
        if (connection.take(rest.substr(1, length - 1)).ends) break;
        rest.remove_prefix(length);
    }
    return 0;
}
