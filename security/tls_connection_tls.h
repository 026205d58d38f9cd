#pragma once

// What a TLS connection consists of, for its own files.

#include "security/certificates_tls.h"

#include <openssl/ssl.h>

namespace vireo {

struct TlsConnection::State {
    SSL* ssl = nullptr;
    std::string from_peer, to_peer;
    size_t read = 0, sent = 0; // of the two
    ServerJudge judge;
    std::string peer_certificate; // what the judge saw
    std::function<void(TlsMoment, const char*)> watcher;
    bool has_failed = false;
    TlsError error;
};

// The one that the library works for.
inline TlsConnection::State& stateOf(const SSL* ssl) {
    return *static_cast<TlsConnection::State*>(SSL_get_app_data(ssl));
}

// In place of the library's own check of a certificate's chain: asks the connection's judge.
int judgeServer(X509_STORE_CTX* check, void*);

} // namespace vireo
