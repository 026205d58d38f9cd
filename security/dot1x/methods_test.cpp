/*
 * Tests LEAP from the first request to the keys, and the reading of key frames, against fixed
 * numbers. The test plays the server itself: it answers the card's random challenge with
 * challengeResponse, so that part checks that both sides agree and not a known result.
 */
#include "security/dot1x/methods.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

struct Host : MethodHost {
    Credentials credentials() override { return {.user = "User", .password = "clientPass"}; }
    std::function<int(std::string_view)> dateCheck() override { return {}; }
    void log(LogMessage) override {}
    void log(const std::string&) override {}
};

// Hex, because the frames contain zero bytes, at which a string made from a plain literal would
// end.
std::string bytes(std::string_view hex) {
    std::string result;
    for (size_t i = 0; i < hex.size(); i += 2)
        result += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
    return result;
}

} // namespace

// The numbers are those of RFC 2759, section 9.2: both use the same sums.
TEST(Leap, IsCompleteWhenTheServerKnowsThePasswordToo) {
    // The hash of the hash of "clientPass", which is all that the server's side of LEAP needs.
    const std::string server_hash = bytes("41c00c584bd2d91c4017a2a12fa59f3f");
    for (const bool is_honest : {true, false}) {
        Host host;
        const auto leap = newMethod(eap_leap, host);
        // A variable of its own, because EapPacket only holds a view of it.
        const std::string challenge = std::string{1, 0, 8} + bytes("d02e4386bce91226") + "server";
        const auto answer = leap->answer({eap_request, 1, eap_leap, challenge});
        EXPECT_EQ(answer.data,
                  std::string({1, 0, 24}) + bytes("82309ecd8d708b5ea08faa3981cd83544233114a3d85d6df") + "User");

        const auto question = leap->hear({eap_success, 1, 0, {}});
        ASSERT_TRUE(question);
        EXPECT_FALSE(leap->isComplete()) << "the server has proved nothing yet";
        Octets<16> hash;
        // The question is random, so the proof has to be computed from it: its 8 bytes stand
        // behind version, zero byte and length.
        std::copy(server_hash.begin(), server_hash.end(), hash.begin());
        std::string proof(textOf(challengeResponse(question->substr(3, 8), hash)));
        // One wrong bit must be enough to leave the login incomplete and the keys empty.
        if (!is_honest) proof.back() ^= 1;
        leap->hear({eap_response, 1, eap_leap, std::string{1, 0, 24} + proof});
        EXPECT_EQ(leap->isComplete(), is_honest);
        EXPECT_EQ(leap->keys().signing.size(), is_honest ? 16u : 0u);
    }
}

TEST(KeyFrame, IsReadWhenItsSignatureIsRight) {
    const SessionKeys keys{.signing = "signing key", .encryption = "encryption key"};
    // 61 bytes: the length 0x39 is 57, the four of the header not counted. The hidden key begins
    // at 48, which leaves 13 bytes for the text expected below.
    std::string frame = bytes("0103003901000d0000000000000000000102030405060708090a0b0c0d0e0f81d42c2d79a702eb4f"
                              "ed3d6e9d27022ad5d694be0e66ee62a133546d1562");
    EXPECT_EQ(readKeyFrame(frame, keys), "thirteen byte");
    EXPECT_EQ(readKeyFrame(frame, {}), std::nullopt) << "before a login";
    // Shorter than the 48 bytes of fixed fields.
    EXPECT_EQ(readKeyFrame(frame.substr(0, 40), keys), std::nullopt);
    // Changes the hidden key, which the signature covers too.
    frame.back() ^= 1;
    EXPECT_EQ(readKeyFrame(frame, keys), std::nullopt);
}

} // namespace vireo
