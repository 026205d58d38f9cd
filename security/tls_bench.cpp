// The TLS layer by itself: both sides in turn, in one task. What clients see of it, `openssl s_time` tells of `./run`, beside
// `openssl s_server`.

#include "datastore/dm.h"
#include "datastore/nm.h"
#include "platform/device.h"
#include "platform/watchdog.h"
#include "security/certificate_settings.h"
#include "security/identity.h"
#include "security/tls.h"

#include <benchmark/benchmark.h>
#include <cstring>

namespace vireo {
namespace {

struct Pair {
    // The data store and the certificate settings must stand before the contexts are made, since a
    // context reads its versions and ciphers from them. The client trusts the very certificate
    // that the server shows, which is self-signed.
    Pair() {
        vxwIfaceInit();
        vxwDriverIfaceInit();
        vxwInit();
        taskLibInit();
        wdLibInit();
        nmInit();
        dmInit(1, dm_mode_no_writer);
        createCertificateSettings();
        SubjectName subject = {};
        std::strcpy(subject.common_name, "bench");
        const std::string key = makeRsaKey(2048);
        const TlsIdentity identity{makeSelfSignedCertificate(key, subject, "2026-01-01 00:00 UTC",
                                                             "2031-01-01 00:00 UTC", hash_sha256),
                                   key};
        server = TlsContext::server(identity);
        client = TlsContext::client({}, {identity.certificate});
    }
    std::shared_ptr<const TlsContext> server, client;
};

Pair& contexts() {
    // Built at the first call and shared by both benchmarks, so the RSA key is made once.
    static Pair pair;
    return pair;
}

void carry(TlsConnection& from, TlsConnection& to) {
    // `output` is a view into the sender's buffer: the bytes are copied to the other side before
    // `sent` lets go of them.
    to.receive(from.output());
    from.sent(static_cast<int>(from.output().size()));
}

bool shakeHands(TlsConnection& client, TlsConnection& server) {
    // Three rounds are enough for TLS 1.2. In the first go the client's hello and the server's
    // answer, in the second both sides' last messages, and in the third the client reads the
    // server's and is done. The server was done one round earlier, so it is not asked again.
    for (int round = 0; round < 3; ++round) {
        const TlsStep step = client.handshake();
        carry(client, server);
        if (step == TlsStep::done) return true;
        server.handshake();
        carry(server, client);
    }
    return false;
}

void TlsHandshakes(benchmark::State& state) {
    for (auto _ : state) {
        TlsConnection server(*contexts().server), client(*contexts().client, trustAnyServer);
        if (!shakeHands(client, server)) return state.SkipWithError("no handshake");
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(TlsHandshakes)->UseRealTime();

void TlsBytes(benchmark::State& state) {
    TlsConnection server(*contexts().server), client(*contexts().client, trustAnyServer);
    if (!shakeHands(client, server)) return state.SkipWithError("no handshake");
    const std::string page(static_cast<size_t>(state.range(0)), 'x');
    char buffer[16384];
    size_t length;
    for (auto _ : state) {
        server.write(page);
        carry(server, client);
        // A record holds 16384 bytes at most, so a page of 65536 takes at least four reads. The
        // loop ends at `more_input`, with nothing left over for the next iteration.
        while (client.read(buffer, sizeof buffer, &length) == TlsStep::done)
            benchmark::DoNotOptimize(buffer);
    }
    state.SetBytesProcessed(state.iterations() * state.range(0));
}
BENCHMARK(TlsBytes)->Arg(1 << 10)->Arg(1 << 16)->UseRealTime();

} // namespace
} // namespace vireo
