/*
 * Runs the TLS library on two strings in memory instead of a socket. `receive` appends to
 * `from_peer`, from which the library reads through a BIO of our own; what it writes is appended
 * to `to_peer`, where `output` shows it until `sent` takes it away. Handshake, read and write all
 * go through `step`, which turns the library's result into a `TlsStep` and remembers a failure.
 * The library's callbacks find the connection's `State` by the pointers that the constructor
 * leaves in the BIO and the SSL object.
 */
#include "security/tls_connection_tls.h"

#include <openssl/x509v3.h>

namespace vireo {

using State = TlsConnection::State;

// --------------------------------------------------------------------- the library's way to the two buffers

namespace {

// Takes what is used away once it is worth the move.
void consume(std::string& buffer, size_t& used, size_t length) {
    // Mostly only the offset moves. With 5000 of 100000 bytes used nothing is copied; with 70000
    // used, which is above 0x10000, the other 30000 move to the front and the offset returns to 0.
    used += length;
    if (used == buffer.size()) {
        buffer.clear();
        used = 0;
    } else if (used > 0x10000) {
        buffer.erase(0, used);
        used = 0;
    }
}

int readFromPeer(BIO* channel, char* buffer, int size) {
    State& state = *static_cast<State*>(BIO_get_data(channel));
    BIO_clear_retry_flags(channel);
    const size_t length = std::min(static_cast<size_t>(size), state.from_peer.size() - state.read);
    if (length == 0) {
        // Empty means "not yet", not the end of the stream: with the retry flag the library
        // reports SSL_ERROR_WANT_READ, and `step` makes `more_input` of it.
        BIO_set_retry_read(channel);
        return -1;
    }
    state.from_peer.copy(buffer, length, state.read);
    consume(state.from_peer, state.read, length);
    return static_cast<int>(length);
}

int writeToPeer(BIO* channel, const char* bytes, int length) {
    // Takes everything at once, so the library has no reason to wait for room or to split a write.
    static_cast<State*>(BIO_get_data(channel))->to_peer.append(bytes, static_cast<size_t>(length));
    return length;
}

long control(BIO*, int command, long, void*) {
    // The library flushes after it has written its messages and takes 0 for a failure, so the
    // flush has to be answered with 1 though there is nothing to do.
    return command == BIO_CTRL_FLUSH;
}

BIO* newChannel(State* state) {
    // One method table serves all connections; which of them is meant stands in the BIO's data.
    static BIO_METHOD* const method = [] {
        BIO_METHOD* made = BIO_meth_new(BIO_get_new_index() | BIO_TYPE_SOURCE_SINK, "connection");
        BIO_meth_set_read(made, readFromPeer);
        BIO_meth_set_write(made, writeToPeer);
        BIO_meth_set_ctrl(made, control);
        return made;
    }();
    BIO* channel = BIO_new(method);
    BIO_set_data(channel, state);
    // Until a BIO is marked as initialised the library refuses to read from it or write to it.
    BIO_set_init(channel, 1);
    return channel;
}

// ------------------------------------------------------------------------------------------------- watching

void tellWatcher(const SSL* ssl, int where, int value) {
    State& state = stateOf(ssl);
    if (!state.watcher) return;
    if (where & SSL_CB_ALERT)
        return state.watcher(where & SSL_CB_READ ? TlsMoment::alert_received : TlsMoment::alert_sent,
                             SSL_alert_desc_string_long(value));
    // Besides alerts only the steps within a handshake count, not its start, its end or the return
    // from a call.
    if (!(where & SSL_CB_LOOP)) return;
    // These are states of a client, so the watcher of a server hears of alerts only.
    switch (SSL_get_state(ssl)) {
    case TLS_ST_CR_SRVR_HELLO:
        return state.watcher(TlsMoment::server_hello, "");
    case TLS_ST_CR_SRVR_DONE:
        return state.watcher(TlsMoment::server_hello_done, "");
    case TLS_ST_CW_CERT:
        return state.watcher(TlsMoment::own_certificate, "");
    case TLS_ST_CR_FINISHED:
        return state.watcher(TlsMoment::server_finished, "");
    default:
        return;
    }
}

// Only names are sent, not addresses (RFC 6066).
void tellServerName(SSL* ssl, const std::string& name) {
    // Null for whatever does not parse as an IP address. The empty name is no address either and
    // needs its own test.
    ASN1_OCTET_STRING* address = a2i_IPADDRESS(name.c_str());
    if (!name.empty() && !address) SSL_set_tlsext_host_name(ssl, name.c_str());
    ASN1_OCTET_STRING_free(address);
}

// One call of the library. After a failure there are no more: its first error counts.
template<class Call>
TlsStep step(State& state, Call call) {
    if (state.has_failed) return TlsStep::failed;
    // SSL_get_error also looks at the task's error queue: an old entry from some other call would
    // turn a mere wait for input into a failure.
    ERR_clear_error();
    switch (SSL_get_error(state.ssl, call(state.ssl))) {
    case SSL_ERROR_NONE:
        return TlsStep::done;
    case SSL_ERROR_WANT_READ:
    case SSL_ERROR_WANT_WRITE:
        return TlsStep::more_input;
    case SSL_ERROR_ZERO_RETURN:
        return TlsStep::closed;
    default:
        // From here on the library is not called for this connection, so `error` keeps the first
        // reason.
        state.has_failed = true;
        state.error = takeLibraryError();
        return TlsStep::failed;
    }
}

} // namespace

// -------------------------------------------------------------------------------------------- the connection

TlsConnection::TlsConnection(const TlsContext& server) : state_(std::make_unique<State>()) {
    // The SSL object takes its own reference to the library's context, so the connection may
    // outlive the `TlsContext`.
    state_->ssl = SSL_new(static_cast<SSL_CTX*>(server.context_));
    BIO* channel = newChannel(state_.get());
    // One BIO serves both directions. The SSL object owns it from now on.
    SSL_set_bio(state_->ssl, channel, channel);
    SSL_set_app_data(state_->ssl, state_.get());
    SSL_set_info_callback(state_->ssl, tellWatcher);
    SSL_set_mode(state_->ssl, SSL_MODE_RELEASE_BUFFERS | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    // Does nothing for a client's context; the other constructor, which delegates to this one,
    // sets that direction itself.
    if (SSL_is_server(state_->ssl)) SSL_set_accept_state(state_->ssl);
}

TlsConnection::TlsConnection(const TlsContext& client, ServerJudge judge, const std::string& server_name)
    : TlsConnection(client) {
    // The judge must be in place before the first handshake, in the middle of which it is asked.
    state_->judge = std::move(judge);
    SSL_set_connect_state(state_->ssl);
    tellServerName(state_->ssl, server_name);
}

TlsConnection::~TlsConnection() {
    // Frees the BIO too. `state_` goes only after this body, so the library's pointers to it hold
    // until then.
    SSL_free(state_->ssl);
}

void TlsConnection::receive(std::string_view bytes) {
    state_->from_peer += bytes;
}

std::string_view TlsConnection::output() const {
    // The view holds until the next step or `sent`, which may change the string beneath it.
    return std::string_view(state_->to_peer).substr(state_->sent);
}

void TlsConnection::sent(int length) {
    // A count beyond what waits is cut down to it, so the offset cannot pass the end.
    if (length > 0) consume(state_->to_peer, state_->sent, std::min<size_t>(length, output().size()));
}

TlsStep TlsConnection::handshake() {
    return step(*state_, SSL_do_handshake);
}

TlsStep TlsConnection::read(void* buffer, size_t size, size_t* length) {
    *length = 0;
    return step(*state_, [&](SSL* ssl) { return SSL_read_ex(ssl, buffer, size, length); });
}

TlsStep TlsConnection::write(std::string_view bytes) {
    size_t written;
    // The library leaves a write of no bytes undefined, so it does not get to see one.
    if (bytes.empty()) return TlsStep::done;
    // Partial writes are not switched on, so success means that all bytes went out and `written`
    // tells nothing new.
    return step(*state_, [&](SSL* ssl) { return SSL_write_ex(ssl, bytes.data(), bytes.size(), &written); });
}

void TlsConnection::sayGoodbye() {
    // Before the handshake is over, or after a failure, the library allows no shutdown. The
    // goodbye is only written; the peer's own is not awaited.
    if (!state_->has_failed && SSL_is_init_finished(state_->ssl)) SSL_shutdown(state_->ssl);
    ERR_clear_error();
}

const TlsError& TlsConnection::error() const {
    return state_->error;
}

std::string TlsConnection::peerCertificate() const {
    return state_->peer_certificate;
}

const char* TlsConnection::version() const {
    return SSL_get_version(state_->ssl);
}

bool TlsConnection::exportKey(std::string_view label, void* key, size_t length) const {
    const bool is_exported = SSL_export_keying_material(state_->ssl, static_cast<unsigned char*>(key), length,
                                                        label.data(), label.size(), nullptr, 0, 0) == 1;
    ERR_clear_error();
    return is_exported;
}

void TlsConnection::watch(std::function<void(TlsMoment, const char*)> watcher) {
    state_->watcher = std::move(watcher);
}

} // namespace vireo
