#include "security/security_task.h"

#include "datastore/dm.h"
#include "datastore/log/log.h"
#include "datastore/waiter.h"
#include "platform/task.h"
#include "security/certificate_settings.h"
#include "security/certificates.h"
#include "security/identity.h"
#include "security/new_identity.h"
#include "security/sec_utils.h"
#include "settings/addresses.h"
#include "settings/web.h"

namespace vireo {

namespace {

constexpr LogCode report_failed = 0x5C000DA1, report_no_pair = 0x5C000DA2;
constexpr int priority = 70, stack_size = 0x10000;

using Request = SecurityRequest;

bool renew_at_start = false;

// Without a certificate there is no HTTPS, and pages must not send anybody there. Images without a web server have no such key.
class HttpsWithoutCertificate {
public:
    void begin() {
        const auto state = HttpsState(dmGetUint32D(key_https_state, https_off));
        if (state == https_off) return;
        before_ = state;
        key_https_state.set(https_off);
    }
    void end() {
        if (dmGetUint32D(key_https_state, https_allowed) == https_off) key_https_state.set(before_);
    }

private:
    HttpsState before_ = https_allowed;
};

bool hasCertificate() {
    return secUtils_verifyItemExists(key_device_certificate) == 1;
}

// ------------------------------------------------------------------------------------------------------------- requests

void endOutstandingRequest(CertificateState state) {
    key_waits_for_certificate.set(false);
    secUtils_deleteInfo(key_certificate_request);
    key_certificate_state.set(state);
}

bool makeSelfSigned() {
    const std::string key = makeRsaKey(static_cast<int>(key_rsa_key_size.get()));
    const std::string certificate =
        makeSelfSignedCertificate(key, key_new_subject.get(), key_new_valid_from.get(),
                                  key_new_valid_until.get(), key_signature_hash.get());
    if (certificate.empty() || !replaceIdentity(key, certificate, true)) return false;
    endOutstandingRequest(certificate_installed);
    return true;
}

// The key of an earlier request goes when the new one is ready.
bool makeRequest() {
    const std::string key = makeRsaKey(static_cast<int>(key_rsa_key_size.get()));
    const std::string request = makeCertificateRequest(key, key_new_subject.get(), key_signature_hash.get());
    if (request.empty() ||
        dmSetUniCode(key_certificate_request, request.data(), static_cast<int>(request.size())) < 0 ||
        setSecStoreItems({{SecureItem::new_private_key, key}, {SecureItem::new_certificate, ""}}) != 0)
        return false;
    key_certificate_state.set(request_outstanding);
    key_waits_for_certificate.set(true);
    return true;
}

// What front ends have put beside the identity takes its place, if it is a pair.
bool installNew() {
    const std::string key = storedItem(key_new_private_key), certificate = storedItem(key_new_certificate);
    if (!certificateMatches(certificate, key) || !replaceIdentity(key, certificate, true)) return false;
    endOutstandingRequest(certificate_installed);
    return true;
}

// The uploaded key has taken the place of an outstanding request's.
bool importIdentity() {
    if (installNew()) return true;
    endOutstandingRequest(no_request);
    return false;
}

bool carryOut(Request::Type type) {
    const CertificateState state = key_certificate_state.get();
    switch (type) {
    case Request::make_self_signed:
        return state != certificate_busy && makeSelfSigned();
    case Request::make_request:
        return state != certificate_busy && makeRequest();
    case Request::install_certificate:
        return state == request_outstanding && installNew();
    case Request::import_identity:
        return importIdentity();
    case Request::install_ca:
        return secUtils_verifyItemExists(key_trusted_ca) == 1;
    case Request::delete_ca:
        return secUtils_deleteInfo(key_trusted_ca) == 1;
    default:
        return false;
    }
}

// What is left of a request. Only the key of an outstanding one stays, until it is answered.
void tidyUp() {
    std::vector<SecureItemValue> leftovers;
    if (secUtils_verifyItemExists(key_new_certificate) == 1)
        leftovers.push_back({SecureItem::new_certificate, ""});
    if (key_certificate_state.get() != request_outstanding &&
        secUtils_verifyItemExists(key_new_private_key) == 1)
        leftovers.push_back({SecureItem::new_private_key, ""});
    if (!leftovers.empty()) setSecStoreItems(leftovers);
    key_new_subject.set(defaultSubject());
    key_new_valid_from.set(defaultValidFrom());
    key_new_valid_until.set(defaultValidUntil());
    key_request_in_progress.set(false);
    key_security_request.set({});
}

void serveRequest() {
    const Request request = key_security_request.get();
    if (request.type == Request::none) return;
    const bool is_done = carryOut(request.type);
    if (!is_done)
        logError(report_failed, "certificates: request %u failed", static_cast<unsigned>(request.type));
    tidyUp();
    publishRequestResult(is_done ? request_done : request_failed);
}

// --------------------------------------------------------------------------------------------------- the first certificate

bool needsOwnCertificate() {
    const std::string certificate = storedItem(key_device_certificate);
    if (certificate.empty()) return true;
    const bool is_self_signed = secUtils_getEncodedCertType(certificate) == certificate_self_signed;
    return is_self_signed && (renew_at_start || isOwnAndWeak(certificate, stationAddressDigits()));
}

void makeOwnCertificate() {
    key_signature_hash.set(hash_sha256);
    key_rsa_key_size.set(2048);
    const std::string key = makeRsaKey(2048);
    if (!needsOwnCertificate()) return; // somebody has given it one in the meantime
    const std::string certificate =
        makeSelfSignedCertificate(key, defaultSubject(), defaultValidFrom(), defaultValidUntil(), hash_sha256);
    if (certificate.empty() || !replaceIdentity(key, certificate, false))
        logError(report_failed, "the device cannot make itself a certificate");
}

void run() {
    Waiter waiter{key_security_request, loamKeyTcpConfigTCPIPState};
    HttpsWithoutCertificate https;
    if (!hasCertificate()) https.begin();
    // A key takes a moment, in which the card has better things to do while it starts.
    constexpr int patience = 60; // seconds without a network
    const uint64_t latest = tickIn(patience);
    bool is_pending = needsOwnCertificate();
    while (true) {
        const bool can_wait = dmGetUint32D(loamKeyTcpConfigTCPIPState, 0) == 0 && tick64Get() < latest;
        if (is_pending && !can_wait) {
            if (needsOwnCertificate()) makeOwnCertificate();
            is_pending = false;
        }
        if (hasCertificate()) https.end();
        if (is_pending) waiter.until(latest);
        waiter.wait();
        for (Notification change; waiter.next(&change);)
            if (change.key == key_security_request) serveRequest();
    }
}

// ------------------------------------------------------------------------------------------------------------ at the start

// A key and a certificate that do not belong together serve nobody. Older firmware kept the key of an outstanding request in
// the place of the device's.
void mendIdentity() {
    const std::string key = storedItem(key_device_private_key),
                      certificate = storedItem(key_device_certificate);
    if (key.empty() && certificate.empty()) return;
    if (certificateMatches(certificate, key)) return;
    const bool is_of_request = certificate.empty() && key_waits_for_certificate.get() &&
                               secUtils_verifyItemExists(key_new_private_key) == 0;
    std::vector<SecureItemValue> items = {{SecureItem::device_private_key, ""},
                                          {SecureItem::device_certificate, ""}};
    if (is_of_request)
        items.push_back({SecureItem::new_private_key, key});
    else
        logError(report_no_pair,
                 "the device's key and certificate do not belong together: it makes itself new ones");
    setSecStoreItems(items);
}

void resumeRequest() {
    const bool waits = key_waits_for_certificate.get() && secUtils_verifyItemExists(key_new_private_key) == 1;
    key_waits_for_certificate.set(waits);
    key_certificate_state.set(waits ? request_outstanding : no_request);
    if (!waits && secUtils_verifyItemExists(key_new_private_key) == 1)
        setSecStoreItems({{SecureItem::new_private_key, ""}, {SecureItem::new_certificate, ""}});
}

} // namespace

int vireoSecUtilsInit() {
    if (createCertificateSettings() != 0) return -1;
    if (secUtils_verifyItemExists(key_device_certificate) < 0) return 0; // no storage: that was said
    mendIdentity();
    resumeRequest();
    publishIdentity();
    // The certificate survives a cold reset, what it is does not.
    if (const int type = secUtils_getCertificateType(key_trusted_ca); type > 0)
        key_ca_is_intermediate.set(type == certificate_from_ca);
    return 0;
}

int vireoSecUtilsActv() {
    return taskSpawn("tSecUtils", priority, 0, stack_size, run) < 0 ? -1 : 0;
}

void renewCertificateAtStart() {
    renew_at_start = true;
}

} // namespace vireo
