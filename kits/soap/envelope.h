#pragma once

// SOAP envelopes, read from a text and written to one, in versions 1.1 and 1.2. What stands in them is described in
// kits/soap/messages.soap; files that read or write messages are called *_soap.cpp, and only they include the generated
// "kits/soap/messages/soapH.h".
//
//     soap::Incoming question(text, names);
//     if (question.is("wsd:Probe")) { wsd__Probe probe; question.read(soap_get_wsd__Probe, &probe); ... }
//
//     soap::Outgoing answer(names, question.version());
//     answer.header().wsa__Action = ...;
//     std::string text = answer.write(soap_put_wsd__ProbeMatches, matches, "wsd:ProbeMatches");
//
// Texts from outside may be anything: what cannot be read is no message.

#include <memory>
#include <string>
#include <string_view>

struct soap;
struct Namespace; // {prefix, URI, other URIs that it may have when it is read}; an empty row ends the table
struct SOAP_ENV__Header;

namespace soap_kit {

// Called again and again while a long message is read. Who has tasks that share a processor lets the others run.
inline void (*takeTurn)() = [] {};

enum Version : short { version_1_1 = 1, version_1_2 = 2 };

struct ContextEnd {
    void operator()(soap* context) const;
};
using Context = std::unique_ptr<soap, ContextEnd>;

class Incoming {
public:
    Incoming(std::string_view text, const Namespace* names, long longest_value = 65536);

    bool isEnvelope() const { return is_envelope_; }
    bool valid() const { return valid_; } // with something in its body, too
    Version version() const;
    const SOAP_ENV__Header& header() const; // empty when there is none
    bool is(const char* element) const;     // the first one of the body, by the prefixes of `names`

    // The body's element, with a `soap_get_...` function. What it points to lives as long as this object.
    template<class Message>
    bool read(Message* (*get)(soap*, Message*, const char*, const char*), Message* message) {
        return get(context_.get(), message, nullptr, nullptr) != nullptr;
    }

private:
    std::string_view rest_;
    Context context_;
    bool is_envelope_ = false, valid_ = false;
};

class Outgoing {
public:
    explicit Outgoing(const Namespace* names, Version version = version_1_2);

    SOAP_ENV__Header& header();

    // The whole envelope, "" when it cannot be written. `put` is a `soap_put_...` function.
    template<class Message>
    std::string write(int (*put)(soap*, const Message*, const char*, const char*), const Message& message,
                      const char* element) {
        return begin() && put(context_.get(), &message, element, "") == 0 && end() ? std::move(text_) : "";
    }

    std::string writeXml(const std::string& content); // with the prefixes of `names`

    // In place of a message: it could not be done, for this reason. `detail` is XML, and `code` says more than whose fault it is.
    std::string writeFault(const std::string& reason, const std::string& detail, const char* code = nullptr,
                           bool is_senders = false);

private:
    bool begin();
    bool end();

    std::string text_;
    Context context_;
};

} // namespace soap_kit
