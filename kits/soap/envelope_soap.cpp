#include "kits/soap/envelope.h"

#include "kits/soap/messages/soapH.h"

#include <algorithm>
#include <cstring>
#include <utility>

// The library wants a table for programs that have only one.
SOAP_NMAC Namespace namespaces[] = {{nullptr, nullptr, nullptr, nullptr}};

namespace soap_kit {

namespace {

constexpr unsigned deepest = 32;

int nothing(soap*) {
    return SOAP_OK;
}

// The library compares each attribute with all others that the message has had. An honest one has a few, and its namespaces.
bool hasTooManyAttributes(const soap* context) {
    constexpr int most = 200;
    int count = 0;
    for (const auto* each = context->attributes; each && count <= most; each = each->next)
        ++count;
    return count > most;
}

size_t receive(soap* context, char* buffer, size_t size) {
    constexpr size_t piece = 4096;
    takeTurn();
    if (hasTooManyAttributes(context)) return 0; // the message ends here
    auto& rest = *static_cast<std::string_view*>(context->user);
    const size_t count = rest.copy(buffer, std::min(size, piece));
    rest.remove_prefix(count);
    return count;
}

int append(soap* context, const char* bytes, size_t count) {
    static_cast<std::string*>(context->user)->append(bytes, count);
    return SOAP_OK;
}

Context makeContext(const Namespace* names, void* user) {
    Context context(soap_new1(SOAP_C_UTFSTRING));
    soap_set_namespaces(context.get(), names);
    context->user = user;
    context->maxlevel = deepest;
    context->maxoccurs = 1000;
    return context;
}

} // namespace

void ContextEnd::operator()(soap* context) const {
    soap_destroy(context);
    soap_end(context);
    soap_free(context);
}

// -------------------------------------------------------------------------------------------------------------- reading

Incoming::Incoming(std::string_view text, const Namespace* names, long longest_value)
    : rest_(text), context_(makeContext(names, &rest_)) {
    soap* context = context_.get();
    context->maxlength = longest_value;
    context->frecv = receive;
    context->fparse = nothing; // there is no HTTP around it
    context->fclose = nothing;
    is_envelope_ = soap_begin_recv(context) == SOAP_OK && soap_envelope_begin_in(context) == SOAP_OK &&
                   soap_recv_header(context) == SOAP_OK && soap_body_begin_in(context) == SOAP_OK &&
                   context->version != 0;
    valid_ = is_envelope_ && soap_peek_element(context) == SOAP_OK;
    if (!context->header) soap_header(context);
}

Version Incoming::version() const {
    return context_->version == 1 ? version_1_1 : version_1_2;
}

const SOAP_ENV__Header& Incoming::header() const {
    return *context_->header;
}

bool Incoming::is(const char* element) const {
    return valid_ && soap_match_tag(context_.get(), context_->tag, element) == SOAP_OK;
}

// -------------------------------------------------------------------------------------------------------------- writing

Outgoing::Outgoing(const Namespace* names, Version version) : context_(makeContext(names, &text_)) {
    soap* context = context_.get();
    context->fsend = append;
    context->fclose = nothing;
    context->prolog = ""; // version and character set are those that XML has anyway
    soap_set_version(context, version);
    soap_header(context);
}

SOAP_ENV__Header& Outgoing::header() {
    return *context_->header;
}

std::string Outgoing::writeXml(const std::string& content) {
    return begin() && soap_send_raw(context_.get(), content.data(), content.size()) == SOAP_OK && end()
               ? std::move(text_)
               : "";
}

std::string Outgoing::writeFault(const std::string& reason, const std::string& detail, const char* code,
                                 bool is_senders) {
    soap* context = context_.get();
    const char* details = detail.empty() ? nullptr : detail.c_str();
    (is_senders ? soap_sender_fault_subcode : soap_receiver_fault_subcode)(context, code, reason.c_str(),
                                                                           details);
    soap_serializefault(context);
    return begin() && soap_putfault(context) == SOAP_OK && end() ? std::move(text_) : "";
}

bool Outgoing::begin() {
    soap* context = context_.get();
    soap_serializeheader(context);
    return soap_begin_send(context) == SOAP_OK && soap_envelope_begin_out(context) == SOAP_OK &&
           soap_putheader(context) == SOAP_OK && soap_body_begin_out(context) == SOAP_OK;
}

bool Outgoing::end() {
    soap* context = context_.get();
    return soap_body_end_out(context) == SOAP_OK && soap_envelope_end_out(context) == SOAP_OK &&
           soap_end_send(context) == SOAP_OK;
}

} // namespace soap_kit
