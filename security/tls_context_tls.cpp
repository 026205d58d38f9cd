/*
 * Makes the library's contexts out of an identity, the trusted certificates and the settings of
 * the moment. `server` and `client` each create a raw context, send it through the helpers that
 * configure it and hand it with the verdict to `finish`, which owns it from then on and returns
 * null after logging when a step has failed. A later change of settings does not reach a finished
 * context. The same cipher strings also yield the list that says which strengths allow which
 * cipher.
 */
#include "datastore/log/log.h"
#include "security/sec_utils.h"
#include "security/tls_connection_tls.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr LogCode report_no_context = 0x5C000DA0;

SSL_CTX* library(void* context) {
    return static_cast<SSL_CTX*>(context);
}

// What each strength leaves out.
const char* cipherNames(CipherStrength strength) {
    // What `!` removes cannot come back, so the lists nest: medium drops LOW, high drops LOW and
    // MEDIUM. An unknown value is treated like low.
    switch (strength) {
    case cipher_strength_high:
        return "ALL:!EXPORT:!LOW:!MEDIUM:!DH:!aNULL:!eNULL:!PSK:@STRENGTH";
    case cipher_strength_medium:
        return "ALL:!EXPORT:!LOW:!DH:!aNULL:!eNULL:!PSK:@STRENGTH";
    default:
        return "ALL:!EXPORT:!DH:!aNULL:!eNULL:!PSK:@STRENGTH";
    }
}

uint64_t excludedVersions() {
    // A bit that is set allows its version. With `tls_1_2` alone, SSLv3, TLS 1.0 and TLS 1.1 are
    // excluded; with no bit at all nothing is left to speak.
    const uint32_t versions = key_tls_versions.get();
    return SSL_OP_NO_SSLv3 | (versions & tls_1_0 ? 0 : SSL_OP_NO_TLSv1) |
           (versions & tls_1_1 ? 0 : SSL_OP_NO_TLSv1_1) | (versions & tls_1_2 ? 0 : SSL_OP_NO_TLSv1_2);
}

// Everything is set here, so that the host's configuration of the library does not count. Strength is the settings' business: at
// a higher security level the library refuses what they allow, and what older servers use.
bool applySettings(SSL_CTX* context, bool any_version) {
    SSL_CTX_set_security_level(context, 0);
    SSL_CTX_clear_options(context, SSL_OP_NO_SSL_MASK);
    if (!any_version) SSL_CTX_set_options(context, excludedVersions());
    constexpr uint64_t legacy_renegotiation =
        SSL_OP_LEGACY_SERVER_CONNECT | SSL_OP_ALLOW_UNSAFE_LEGACY_RENEGOTIATION;
    // Either option may be on already, by default or by configuration, so both are cleared before
    // the setting decides.
    SSL_CTX_clear_options(context, legacy_renegotiation);
    if (key_legacy_renegotiation.get()) SSL_CTX_set_options(context, legacy_renegotiation);
    // 0 stands for the lowest version that the library has; the options above do the choosing. The
    // upper limit keeps TLS 1.3 out, whose ciphers SSL_CTX_set_cipher_list does not govern.
    return SSL_CTX_set_min_proto_version(context, 0) == 1 &&
           SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION) == 1 &&
           SSL_CTX_set_cipher_list(context, cipherNames(key_cipher_strength.get())) == 1;
}

bool installIdentity(SSL_CTX* context, const TlsIdentity& identity) {
    const auto certificate = readCertificate(identity.certificate);
    const auto key = readPrivateKey(identity.private_key);
    // The context takes its own references, so the two local objects may go at the end. The last
    // call makes sure that key and certificate belong together.
    return certificate && key && SSL_CTX_use_certificate(context, certificate.get()) == 1 &&
           SSL_CTX_use_PrivateKey(context, key.get()) == 1 && SSL_CTX_check_private_key(context) == 1;
}

bool installTrust(SSL_CTX* context, const std::vector<std::string>& trusted) {
    // The store stays the property of the context and is not freed here.
    X509_STORE* store = SSL_CTX_get_cert_store(context);
    for (const std::string& der : trusted) {
        const auto certificate = readCertificate(der);
        // One unreadable certificate spoils the whole context. An empty list is accepted, but then
        // no chain finds a trusted end.
        if (!certificate || X509_STORE_add_cert(store, certificate.get()) != 1) return false;
    }
    // Dates are for the judge, who knows what time it is on the card.
    X509_VERIFY_PARAM* rules = SSL_CTX_get0_param(context);
    X509_VERIFY_PARAM_set_flags(rules, X509_V_FLAG_NO_CHECK_TIME);
    // Without this flag a chain has to go on to a self-signed root, even when an intermediate is
    // among the trusted ones.
    if (key_ca_is_intermediate.get()) X509_VERIFY_PARAM_set_flags(rules, X509_V_FLAG_PARTIAL_CHAIN);
    return true;
}

} // namespace

std::optional<TlsIdentity> deviceIdentity() {
    TlsIdentity identity;
    // Both parts must be there: an empty item counts as missing, just like one that cannot be
    // read.
    if (getSecStoreDataObject(SecureItem::device_certificate, &identity.certificate) <= 0 ||
        getSecStoreDataObject(SecureItem::device_private_key, &identity.private_key) <= 0)
        return std::nullopt;
    return identity;
}

TlsContext::~TlsContext() {
    // Gives back one reference; connections still running hold their own.
    SSL_CTX_free(library(context_));
}

std::shared_ptr<const TlsContext> TlsContext::finish(void* context, bool is_good) {
    // Wrapped before the verdict is looked at, so that a context which failed halfway is freed by
    // the destructor.
    std::shared_ptr<const TlsContext> result(context ? new TlsContext(context) : nullptr);
    if (!result || !is_good) {
        logError(report_no_context, "TLS cannot be set up: %s", takeLibraryError().text.c_str());
        return nullptr;
    }
    // Steps that succeed may leave entries in the error queue, and these must not be taken for a
    // later call's failure.
    ERR_clear_error();
    return result;
}

std::shared_ptr<const TlsContext> TlsContext::server(const TlsIdentity& identity, bool any_version) {
    SSL_CTX* context = SSL_CTX_new(TLS_server_method());
    return finish(context,
                  context && applySettings(context, any_version) && installIdentity(context, identity));
}

std::shared_ptr<const TlsContext> TlsContext::client(const std::optional<TlsIdentity>& identity,
                                                     const std::vector<std::string>& trusted) {
    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    if (context) {
        // Without tickets and cache each connection makes a full handshake. A resumed one would
        // bring no certificate, and the judge would not be asked.
        SSL_CTX_set_options(context, SSL_OP_NO_TICKET);
        SSL_CTX_set_session_cache_mode(context, SSL_SESS_CACHE_OFF);
        // Makes a refusal by `judgeServer` end the handshake instead of merely being noted.
        SSL_CTX_set_verify(context, SSL_VERIFY_PEER, nullptr);
        SSL_CTX_set_cert_verify_callback(context, judgeServer, nullptr);
    }
    return finish(context, context && applySettings(context, false) &&
                               (!identity || installIdentity(context, *identity)) &&
                               installTrust(context, trusted));
}

static std::vector<std::string> cipherNamesAt(CipherStrength strength) {
    std::vector<std::string> names;
    // A context for the moment only: the library itself resolves the cipher string, so the names
    // are those that it really has.
    SSL_CTX* context = SSL_CTX_new(TLS_client_method());
    if (context && SSL_CTX_set_cipher_list(context, cipherNames(strength)) == 1) {
        STACK_OF(SSL_CIPHER)* ciphers = SSL_CTX_get_ciphers(context);
        for (int i = 0; i < sk_SSL_CIPHER_num(ciphers); ++i) {
            const SSL_CIPHER* cipher = sk_SSL_CIPHER_value(ciphers, i);
            // TLS 1.3 ciphers are in the list whatever the string says, and `applySettings` keeps
            // that version out.
            if (SSL_CIPHER_get_version(cipher) != std::string_view("TLSv1.3"))
                names.push_back(SSL_CIPHER_get_name(cipher));
        }
    }
    SSL_CTX_free(context);
    return names;
}

// Each strength allows all that the next higher one does.
const std::string& getSSLCipherStrengh() {
    static std::string list;
    if (!list.empty()) return list;
    const auto high = cipherNamesAt(cipher_strength_high), medium = cipherNamesAt(cipher_strength_medium);
    const auto contains = [](const auto& names, const auto& name) {
        return std::find(names.begin(), names.end(), name) != names.end();
    };
    // Low has all the names, so one pass is enough. High is asked first, because its names are in
    // medium too: a name in all three gets ":LMH;", one missing only from high ":LM;".
    for (const std::string& name : cipherNamesAt(cipher_strength_low))
        list += name + (contains(high, name) ? ":LMH;" : contains(medium, name) ? ":LM;" : ":L;");
    return list;
}

} // namespace vireo
