/*
 * Runs a client and a server against each other in memory, with `carry` in place of the network.
 * The fixture provides the settings store and a self-signed device certificate, and `shakeHands`
 * drives both sides. One test follows a connection from handshake to goodbye; the other has the
 * client refuse a certificate that it does not trust and checks what both sides learn of it.
 */
#include "security/tls.h"

#include "datastore/test_store.h"
#include "security/certificate_settings.h"
#include "security/identity.h"
#include "security/sec_utils.h"

#include <gtest/gtest.h>

namespace vireo {

namespace {

TlsIdentity identity(const char* name, int bits = 2048) {
    SubjectName subject = {};
    std::strcpy(subject.common_name, name);
    const std::string key = makeRsaKey(bits);
    return {
        makeSelfSignedCertificate(key, subject, "2026-01-01 00:00 UTC", "2031-01-01 00:00 UTC", hash_sha256),
        key};
}

void carry(TlsConnection& from, TlsConnection& to) {
    // Copy first, then release: `output` points into the buffer that `sent` shortens.
    to.receive(from.output());
    from.sent(static_cast<int>(from.output().size()));
}

class Tls : public testing::Test {
protected:
    // The members are built before this body runs, so the store has been started when the settings
    // are created.
    Tls() { createCertificateSettings(); }

    // Both sides, until neither has anything more to say.
    std::pair<TlsStep, TlsStep> shakeHands(TlsConnection& client, TlsConnection& server) {
        std::pair<TlsStep, TlsStep> steps;
        // More rounds than needed do no harm: a finished handshake stays `done`, a failed one
        // `failed`. Going on after a failure is what brings the alert to the other side.
        for (int round = 0; round < 10; ++round) {
            steps.first = client.handshake();
            carry(client, server);
            steps.second = server.handshake();
            carry(server, client);
        }
        return steps;
    }

    // `start` refers to `flash`, so this order of the members has to stay.
    TestFlash flash;
    TestStart start{flash};
    const TlsIdentity device = identity("device");
};

int requireChain(const ServerCertificate& certificate) {
    // Only the library's verdict on the chain counts. Dates are not part of it, so the tests do
    // not depend on the day they run.
    return certificate.fault;
}

} // namespace

TEST_F(Tls, CarriesBytesBothWays) {
    const auto server_context = TlsContext::server(device);
    const auto client_context = TlsContext::client({}, {device.certificate});
    ASSERT_TRUE(server_context && client_context);
    TlsConnection server(*server_context), client(*client_context, requireChain);
    std::vector<TlsMoment> moments;
    client.watch([&](TlsMoment moment, const char*) { moments.push_back(moment); });
    EXPECT_EQ(shakeHands(client, server), std::pair(TlsStep::done, TlsStep::done)) << client.error().text;
    // `own_certificate` is missing because the server asks for none and the client has none.
    EXPECT_EQ(moments,
              (std::vector{TlsMoment::server_hello, TlsMoment::server_hello_done, TlsMoment::server_finished}));
    EXPECT_STREQ(client.version(), "TLSv1.2");
    EXPECT_EQ(client.peerCertificate(), device.certificate);

    uint8_t here[128], there[128];
    // Each side derives the key for itself; equal bytes show that both hold the same secrets.
    EXPECT_TRUE(client.exportKey("client EAP encryption", here, sizeof here));
    EXPECT_TRUE(server.exportKey("client EAP encryption", there, sizeof there));
    EXPECT_EQ(memcmp(here, there, sizeof here), 0);

    // More than one record can hold: 100000 bytes make six records of 16384 and one of 1696.
    const std::string sent(100'000, 'x');
    EXPECT_EQ(client.write(sent), TlsStep::done);
    std::string received;
    char buffer[5000];
    size_t length;
    while (!client.output().empty()) { // in pieces, as a socket takes them
        // A full record spans about a dozen pieces, so many of them end in the middle of one, and
        // `read` has to wait for the rest without failing.
        const std::string_view piece = client.output().substr(0, 1460);
        server.receive(piece);
        client.sent(static_cast<int>(piece.size()));
        // The buffer is smaller than a record: 16384 bytes take three reads of 5000 and one of
        // 1384.
        while (server.read(buffer, sizeof buffer, &length) == TlsStep::done)
            received.append(buffer, length);
    }
    EXPECT_EQ(received, sent);
    // Everything has been read, but the client has not said goodbye, so this is not yet `closed`.
    EXPECT_EQ(server.read(buffer, sizeof buffer, &length), TlsStep::more_input);
    client.sayGoodbye();
    carry(client, server);
    EXPECT_EQ(server.read(buffer, sizeof buffer, &length), TlsStep::closed);
}

TEST_F(Tls, AClientThatRefusesSaysSo) {
    // Self-signed and not among the client's trusted certificates, so its chain ends nowhere.
    const TlsIdentity stranger = identity("stranger");
    const auto server_context = TlsContext::server(stranger);
    const auto client_context = TlsContext::client({}, {device.certificate});
    TlsConnection server(*server_context), client(*client_context, requireChain);
    std::string alert;
    server.watch([&](TlsMoment moment, const char* text) {
        if (moment == TlsMoment::alert_received) alert = text;
    });
    // The client fails on the certificate, the server on the alert that `carry` brings it in the
    // same round.
    EXPECT_EQ(shakeHands(client, server), std::pair(TlsStep::failed, TlsStep::failed));
    EXPECT_EQ(alert, "unknown CA");
    // The refused certificate can still be asked for, to show or to log it.
    EXPECT_EQ(client.peerCertificate(), stranger.certificate);
    EXPECT_NE(client.error().text.find("certificate verify failed"), std::string::npos);
}

} // namespace vireo
