#include "printsvc/netware/tree_keys.h"

#include <algorithm>
#include <memory>
#include <openssl/bn.h>

namespace vireo {

namespace {

struct FreeNumber {
    void operator()(BIGNUM* number) const { BN_free(number); }
    void operator()(BN_CTX* context) const { BN_CTX_free(context); }
};
using Number = std::unique_ptr<BIGNUM, FreeNumber>;

Number numberFrom(std::string_view bytes) {
    return Number(BN_bin2bn(reinterpret_cast<const unsigned char*>(bytes.data()), int(bytes.size()), nullptr));
}

} // namespace

std::string encryptWith(std::string_view public_key, std::string_view text) {
    constexpr size_t smallest_modulus = 32, largest_modulus = 512;
    const Number modulus = numberFrom(partOfKey(public_key, public_rsa_key, "NN")),
                 exponent = numberFrom(partOfKey(public_key, public_rsa_key, "EN"));
    const std::unique_ptr<BN_CTX, FreeNumber> context(BN_CTX_new());
    const size_t size = modulus ? size_t(BN_num_bytes(modulus.get())) : 0;
    if (size < smallest_modulus || size > largest_modulus || !BN_is_odd(modulus.get()) || !exponent ||
        BN_is_zero(exponent.get()) || !context)
        return {};
    std::string encrypted;
    for (size_t at = 0; at < text.size(); at += size - 1) { // so that each block is less than the modulus
        const Number block = numberFrom(text.substr(at, size - 1));
        std::string out(size, '\0');
        if (!block || !BN_mod_exp(block.get(), block.get(), exponent.get(), modulus.get(), context.get()) ||
            BN_bn2binpad(block.get(), reinterpret_cast<unsigned char*>(out.data()), int(size)) < 0)
            return {};
        encrypted += out;
    }
    return encrypted;
}

} // namespace vireo
