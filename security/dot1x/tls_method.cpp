#include "security/dot1x/tls_method.h"

#include "platform/bytes.h"
#include "security/sec_utils.h"

#include <cstring>

namespace vireo {

static constexpr uint8_t flag_length = 0x80, flag_more = 0x40, flag_start = 0x20;
static constexpr size_t longest_message = 65536, length_size = 4;

EapMethod::Answer TlsMethod::answer(const EapPacket& request) {
    if (request.identifier == last_identifier_) return last_answer_; // ours was lost
    if (request.data.empty()) return {};
    auto flags = static_cast<uint8_t>(request.data[0]);
    std::string_view data = request.data.substr(1);
    if (flags & flag_length && (data.empty() || data[0] == 0)) { // some set it without a length
        if (data.size() < length_size || loadBig32(data.data()) < data.size() - length_size) return {};
        data.remove_prefix(length_size);
    }
    if (flags & flag_start && flags & flag_more) return {};
    last_answer_ = proceed(flags, data);
    last_identifier_ = request.identifier;
    return last_answer_;
}

EapMethod::Answer TlsMethod::proceed(uint8_t flags, std::string_view data) {
    if (flags & flag_start) {
        if (!begin()) return {.refuses = true};
        advance();
        return {nextFragment()};
    }
    if (!tls_) return {};
    if (!outgoing_.empty()) return {nextFragment()}; // this was the receipt for the one before
    if (incoming_.size() + data.size() > longest_message) {
        host_.log("a TLS message without an end");
        tls_.reset();
        return {.refuses = true};
    }
    incoming_ += data;
    if (flags & flag_more) return {std::string(1, 0)};
    tls_->receive(std::exchange(incoming_, {}));
    advance();
    return {nextFragment()};
}

bool TlsMethod::begin() {
    credentials_ = host_.credentials();
    dates_ = host_.dateCheck();
    is_complete_ = is_secure_ = false;
    incoming_.clear();
    outgoing_.clear();
    const bool proves_itself = type_ == eap_tls;
    if (credentials_.trusted_ca.empty() || (proves_itself && !credentials_.identity)) return false;
    const auto context =
        TlsContext::client(proves_itself ? credentials_.identity : std::nullopt, {credentials_.trusted_ca});
    if (!context) return false;
    tls_ = std::make_unique<TlsConnection>(*context,
                                           [this](const ServerCertificate& each) { return judge(each); });
    tls_->watch([this](TlsMoment moment, const char* text) { watch(moment, text); });
    return true;
}

void TlsMethod::advance() {
    if (!is_secure_) {
        const TlsStep step = tls_->handshake();
        if (step == TlsStep::failed) {
            const TlsError& error = tls_->error();
            host_.log("SSL/TLS handshake error [lib(" + std::to_string(error.library) + ") func(0) reason(" +
                      std::to_string(error.reason) + ")]");
        }
        is_secure_ = step == TlsStep::done;
        if (is_secure_) {
            tls_->exportKey("client EAP encryption", key_.data(), key_.size());
            handshakeDone();
        }
    } else {
        received();
    }
    outgoing_ =
        tls_->output(); // after a failure the alert: with it the server says at once that the login has failed
    tls_->sent(static_cast<int>(outgoing_.size()));
    outgoing_began_ = false;
}

SessionKeys TlsMethod::keys() const {
    constexpr size_t each = 32;
    return {.signing = std::string(textOf(key_).substr(each, each)),
            .encryption = std::string(textOf(key_).substr(0, each))};
}

std::string TlsMethod::nextFragment() {
    constexpr int headers = 4 + 5 + 1; // EAPOL, EAP with its type, flags
    const bool says_length = !outgoing_began_ && !outgoing_.empty();
    const size_t room =
        static_cast<size_t>(credentials_.largest_frame - headers) - (says_length ? length_size : 0);
    std::string data(1, 0);
    if (says_length) {
        data[0] = static_cast<char>(flag_length);
        data.resize(1 + length_size);
        storeBig32(&data[1], static_cast<uint32_t>(outgoing_.size()));
    }
    if (outgoing_.size() > room) data[0] = static_cast<char>(data[0] | flag_more);
    data += outgoing_.substr(0, room);
    outgoing_.erase(0, room);
    outgoing_began_ = true;
    return data;
}

// ------------------------------------------------------------------------------------------------------- the server

int TlsMethod::judge(const ServerCertificate& certificate) {
    const int fault =
        trustRightServer(certificate, dates_, [this](std::string_view der) { return isExpected(der); });
    if (fault != certificate_accepted && fault != certificate_wrong_name) describe(certificate, fault);
    return fault;
}

bool TlsMethod::isExpected(std::string_view certificate) {
    const std::string wanted(credentials_.server.name,
                             strnlen(credentials_.server.name, sizeof credentials_.server.name));
    const NameMatch how = credentials_.server.matches_exactly ? NameMatch::whole : NameMatch::end;
    if (wanted.empty() || commonNameMatches(certificate, wanted, how)) return true;
    host_.log(LogMessage::bad_server);
    host_.log("Orvane server ID (" + wanted + ") does not match certificate subject name (" +
              describeCertificate(certificate).subject + ")");
    return false;
}

void TlsMethod::describe(const ServerCertificate& certificate, int fault) {
    host_.log("X509 error: " + std::string(certificateFaultText(fault)));
    constexpr int most_described = 4;
    if (certificate.depth >= most_described) return;
    const CertificateSummary summary = describeCertificate(certificate.der);
    const std::string cert = "Cert " + std::to_string(certificate.depth) + ": ";
    host_.log(cert + "Issuer: " + summary.issuer);
    host_.log(cert + "Subject: " + summary.subject);
    host_.log(cert + "Expires on: " + summary.expires);
    host_.log(cert + "Signature Algorithm: " + summary.algorithm);
}

void TlsMethod::watch(TlsMoment moment, const char* text) {
    const bool is_peap = type_ == eap_peap;
    switch (moment) {
    case TlsMoment::alert_sent:
        return host_.log("Alert sent: " + std::string(text));
    case TlsMoment::alert_received:
        return host_.log("Alert received: " + std::string(text));
    case TlsMoment::server_hello:
        return host_.log(is_peap ? LogMessage::peap_server_begins : LogMessage::tls_server_begins);
    case TlsMoment::server_hello_done:
        return host_.log(is_peap ? LogMessage::peap_server_good : LogMessage::tls_server_good);
    case TlsMoment::own_certificate:
        if (!is_peap) host_.log(LogMessage::tls_client_begins);
        return;
    case TlsMoment::server_finished:
        if (!is_peap) host_.log(LogMessage::tls_client_good);
        return;
    }
}

} // namespace vireo
