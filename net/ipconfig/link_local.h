#pragma once

// Which link-local addresses a device tries. They follow from its hardware address, so that it tries the same
// ones each time and two devices seldom meet.

#include "platform/bytes.h"

namespace vireo {

class LinkLocalCandidates {
public:
    void seed(const uint8_t mac[6]) { seed_ = loadBig32(mac + 2); }

    // 169.254.1.0 to 169.254.254.255, but for `other_than`.
    uint32_t next(uint32_t other_than) {
        uint32_t candidate;
        do {
            const auto third = static_cast<uint8_t>(draw() % 254 + 1);
            const auto fourth = static_cast<uint8_t>(draw());
            candidate = ipv4(169, 254, third, fourth);
        } while (candidate == other_than);
        return candidate;
    }

private:
    uint32_t draw() {
        seed_ = seed_ * 1103515245 + 12345;
        return static_cast<uint32_t>(static_cast<int32_t>(seed_) / 65536) & 0x7FFF;
    }
    uint32_t seed_ = 0;
};

} // namespace vireo
