/*
 * Checks the password sums against the worked examples of the standards, all from one login, so a
 * wrong step shows in the first result that depends on it.
 */
#include "security/dot1x/mschap.h"

#include <gtest/gtest.h>

namespace vireo {

template<size_t size>
static std::string hex(const Octets<size>& octets) {
    std::string text;
    // Two digits and the terminating zero that snprintf writes.
    char digits[3];
    for (const uint8_t octet : octets)
        text += (snprintf(digits, sizeof digits, "%02x", octet), digits);
    return text;
}

// RFC 2759, section 9.2, and RFC 3079, section 3.5.3
TEST(MsChap, IsThatOfTheStandard) {
    MsChapLogin login{.server_challenge = {0x5B, 0x5D, 0x7C, 0x7D, 0x7B, 0x3F, 0x2F, 0x3E, 0x3C, 0x2C, 0x60,
                                           0x21, 0x32, 0x26, 0x26, 0x28},
                      .own_challenge = {0x21, 0x40, 0x23, 0x24, 0x25, 0x5E, 0x26, 0x2A, 0x28, 0x29, 0x5F, 0x2B,
                                        0x3A, 0x33, 0x7C, 0x7E},
                      .user = "User",
                      .password = "clientPass"};
    EXPECT_EQ(hex(ntPasswordHash("clientPass")), "44136dbffcfb998afcdb4bb752de8487");
    EXPECT_EQ(hex(ntResponse(login)), "82309ecd8d708b5ea08faa3981cd83544233114a3d85d6df");
    EXPECT_EQ(authenticatorResponse(login), "S=407A5589115FD0D6209F510FE9C04566932CDA56");
    // 32 hex digits are 16 bytes, so this skips the key the client sends with and leaves the one
    // it receives with.
    EXPECT_EQ(hex(msChapKeys(login)).substr(32), "8b7cdc149b993a1ba118cb153f56dccb")
        << "what the server sends with";
    // C3 BC is the UTF-8 form of U+00FC. A lone FC begins no valid sequence, so it stands for
    // itself and gives the same UTF-16 unit.
    EXPECT_EQ(ntPasswordHash("Z\xC3\xBCrich"), ntPasswordHash("Z\xFCrich")) << "the same letters";
}

} // namespace vireo
