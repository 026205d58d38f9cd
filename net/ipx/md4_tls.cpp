#define OPENSSL_SUPPRESS_DEPRECATED // nothing newer takes up a state

#include "net/ipx/md4.h"

#include <cstring>
#include <openssl/md4.h>

namespace vireo {

Md4State md4Step(const Md4State& state, const Md4Block& block) {
    MD4_CTX context{};
    static_assert(sizeof context.A == 4);
    std::memcpy(&context.A, state.data(), 4);
    std::memcpy(&context.B, state.data() + 4, 4);
    std::memcpy(&context.C, state.data() + 8, 4);
    std::memcpy(&context.D, state.data() + 12, 4);
    MD4_Transform(&context, block.data());
    Md4State next;
    std::memcpy(next.data(), &context.A, 4);
    std::memcpy(next.data() + 4, &context.B, 4);
    std::memcpy(next.data() + 8, &context.C, 4);
    std::memcpy(next.data() + 12, &context.D, 4);
    return next;
}

} // namespace vireo
