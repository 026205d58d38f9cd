#include "security/dot1x/peap.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace vireo {

namespace {

struct Host : MethodHost {
    Credentials credentials() override { return {.user = "DOMAIN\\tester", .password = "secret"}; }
    std::function<int(std::string_view)> dateCheck() override { return {}; }
    void log(LogMessage) override {}
    void log(const std::string&) override {}
};

// A server in the tunnel, honest or not.
struct Server {
    Server() { key.fill(7); }
    std::string challenge() const {
        return std::string{eap_mschapv2, 1, 5, 0, 26, 16} + std::string(16, 'c') + "server";
    }
    // Reads the answer, and gives the proof that it knows the password.
    std::string proof(const std::string& answer, const std::string& password) {
        login = {.server_challenge = {}, .own_challenge = {}, .user = answer.substr(55), .password = password};
        login.server_challenge.fill('c');
        std::copy_n(answer.begin() + 6, 16, login.own_challenge.begin());
        const auto expected = ntResponse(login);
        knows_client = answer.substr(30, 24) == textOf(expected);
        return std::string{eap_mschapv2, 3, 5, 0, 47} + authenticatorResponse(login);
    }
    std::string result(bool success, bool binds, bool rightly = true) const {
        std::string packet{eap_request, 9, 0, 11, eap_extensions, '\x80', 3, 0, 2, 0, char(success ? 1 : 2)};
        if (!binds) return packet;
        packet += std::string{0, 12, 0, 56, 0, 0, 0, 0} + std::string(32, 'n') + std::string(20, 0);
        packet[3] = static_cast<char>(packet.size());
        const auto sum =
            compoundMac(textOf(key), textOf(msChapKeys(login)), std::string_view(packet).substr(11));
        std::copy(sum.begin(), sum.end(), packet.begin() + 51);
        if (!rightly) packet[60] ^= 1;
        return packet;
    }

    PeapTunnel::Key key;
    MsChapLogin login{};
    bool knows_client = false;
};

} // namespace

TEST(PeapTunnel, IsCompleteWhenBothHaveProvedThemselves) {
    const struct {
        const char* what;
        const char* password; // null: the server never asks for it
        bool success, binds, rightly, completes;
    } cases[] = {
        {"a plain result", "secret", true, false, true, true},
        {"a bound result", "secret", true, true, true, true},
        {"another tunnel", "secret", true, true, false, false},
        {"a server that does not know the password", "guess", true, false, true, false},
        {"a server that does not ask", nullptr, true, false, true, false},
        {"a refusal", "secret", false, false, true, false},
    };
    for (const auto& c : cases) {
        Host host;
        Server server;
        PeapTunnel tunnel(host, host.credentials(), server.key);
        EXPECT_EQ(tunnel.answer(std::string(1, eap_identity)), std::string(1, eap_identity) + "DOMAIN\\tester");
        if (c.password) {
            const std::string proof = server.proof(*tunnel.answer(server.challenge()), c.password);
            EXPECT_EQ(server.login.user, "tester");
            EXPECT_EQ(server.knows_client, std::string(c.password) == "secret");
            EXPECT_EQ((*tunnel.answer(proof))[1], server.knows_client ? 3 : 4) << c.what;
        }
        const auto reply = tunnel.answer(server.result(c.success, c.binds, c.rightly));
        EXPECT_EQ((*reply)[10], c.completes ? 1 : 2) << c.what;
        EXPECT_EQ(tunnel.isComplete(), c.completes) << c.what;
    }
}

TEST(PeapTunnel, DeclinesOtherMethods) {
    Host host;
    PeapTunnel tunnel(host, host.credentials(), {});
    for (const char type : {char(eap_md5), char(eap_gtc), char(99)})
        EXPECT_EQ(tunnel.answer(std::string(1, type) + "who?"), (std::string{eap_nak, eap_mschapv2}));
    EXPECT_EQ(tunnel.answer(std::string{eap_success, 1, 0, 4}), std::nullopt);
}

} // namespace vireo
