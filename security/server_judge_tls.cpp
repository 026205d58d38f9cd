#include "security/sec_utils.h"
#include "security/tls_connection_tls.h"

#include <algorithm>
#include <array>

namespace vireo {

static_assert(certificate_accepted == X509_V_OK && certificate_not_yet_valid == X509_V_ERR_CERT_NOT_YET_VALID &&
              certificate_expired == X509_V_ERR_CERT_HAS_EXPIRED &&
              certificate_refused == X509_V_ERR_APPLICATION_VERIFICATION &&
              certificate_wrong_name == X509_V_ERR_HOSTNAME_MISMATCH);

const char* certificateFaultText(int fault) {
    return X509_verify_cert_error_string(fault);
}

int trustAnyServer(const ServerCertificate&) {
    return certificate_accepted;
}

int trustRightServer(const ServerCertificate& certificate,
                     const std::function<int(std::string_view)>& check_dates,
                     const std::function<bool(std::string_view)>& is_right) {
    if (certificate.fault != certificate_accepted) return certificate.fault;
    if (const int date = check_dates(certificate.der))
        return date == dates_too_early  ? certificate_not_yet_valid
               : date == dates_too_late ? certificate_expired
                                        : certificate_refused;
    const bool is_accepted = certificate.depth > 0 || is_right(certificate.der);
    return is_accepted ? certificate_accepted : certificate_wrong_name;
}

namespace {

constexpr int longest_chain = 100;
using Faults = std::array<int, longest_chain + 1>; // by depth

// The library goes on after a fault, so that the judge hears of each certificate.
int noteFault(int is_good, X509_STORE_CTX* check) {
    if (is_good) return 1;
    auto* faults = static_cast<Faults*>(X509_STORE_CTX_get_app_data(check));
    const int depth = std::clamp(X509_STORE_CTX_get_error_depth(check), 0, longest_chain);
    if ((*faults)[static_cast<size_t>(depth)] == X509_V_OK)
        (*faults)[static_cast<size_t>(depth)] = X509_STORE_CTX_get_error(check);
    return 1;
}

bool hasBrokenSignature(const X509* certificate) {
    int digest = NID_undef;
    X509_get_signature_info(const_cast<X509*>(certificate), &digest, nullptr, nullptr, nullptr);
    return digest == NID_md5 || digest == NID_md4 || digest == NID_md2;
}

} // namespace

int judgeServer(X509_STORE_CTX* check, void*) {
    const auto* ssl =
        static_cast<SSL*>(X509_STORE_CTX_get_ex_data(check, SSL_get_ex_data_X509_STORE_CTX_idx()));
    TlsConnection::State& state = stateOf(ssl);
    state.peer_certificate = toDer(i2d_X509, X509_STORE_CTX_get0_cert(check));

    Faults faults = {};
    X509_STORE_CTX_set_app_data(check, &faults);
    X509_STORE_CTX_set_verify_cb(check, noteFault);
    const bool was_checked = X509_verify_cert(check) == 1;
    const int library_error = X509_STORE_CTX_get_error(check);
    STACK_OF(X509)* chain = X509_STORE_CTX_get0_chain(check);
    const int length = sk_X509_num(chain);
    if (!was_checked && faults == Faults{})
        faults[0] = library_error != X509_V_OK ? library_error : X509_V_ERR_UNSPECIFIED;

    int fault = length > 0 ? X509_V_OK : X509_V_ERR_UNSPECIFIED;
    for (int depth = length - 1; depth >= 0 && fault == X509_V_OK; --depth) {
        const X509* certificate = sk_X509_value(chain, depth);
        int& found = faults[static_cast<size_t>(std::min(depth, longest_chain))];
        const bool is_trusted_end = depth == length - 1 && found == X509_V_OK;
        if (!is_trusted_end && found == X509_V_OK && hasBrokenSignature(certificate))
            found = X509_V_ERR_CA_MD_TOO_WEAK;
        const std::string der = toDer(i2d_X509, certificate);
        fault = state.judge ? state.judge({depth, der, found}) : certificate_refused;
        X509_STORE_CTX_set_error_depth(check, depth);
    }
    X509_STORE_CTX_set_error(check, fault);
    return fault == X509_V_OK;
}

} // namespace vireo
