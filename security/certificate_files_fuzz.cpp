#include "board/kernel/kernel.h"
#include "security/sec_utils.h"

using namespace vireo;

extern "C" int LLVMFuzzerInitialize(int*, char***) {
    kernel::start({.clock = kernel::Clock::jumping}); // hashing a password runs beside the card
    return 0;
}

// Files that people upload: certificates in any form, and identities with a password.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const std::string_view file(reinterpret_cast<const char*>(data), size);
    std::string key, certificate;
    if (secUtils_convertFromPKCS12(file, "secret", &key, &certificate) == pkcs12_good &&
        (key.empty() || certificate.empty()))
        __builtin_trap();
    secUtils_getEncodedCertType(file);
    secUtils_decodeBase64Data(file);
    return 0;
}
