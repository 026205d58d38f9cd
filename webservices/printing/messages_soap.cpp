#include "webservices/printing/messages.h"

#include "kits/soap/envelope.h"
#include "kits/soap/messages/soapH.h"
#include "webservices/identifier.h"
#include "webservices/printing/printer_status.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr char anonymous[] = "http://schemas.xmlsoap.org/ws/2004/08/addressing/role/anonymous",
               fault_action[] = "http://schemas.xmlsoap.org/ws/2004/08/addressing/fault";

constexpr Namespace names[] = {
    {"SOAP-ENV", "http://www.w3.org/2003/05/soap-envelope", "http://schemas.xmlsoap.org/soap/envelope/",
     nullptr},
    {"SOAP-ENC", "http://www.w3.org/2003/05/soap-encoding", nullptr, nullptr},
    {"xsi", "http://www.w3.org/2001/XMLSchema-instance", nullptr, nullptr},
    {"xsd", "http://www.w3.org/2001/XMLSchema", nullptr, nullptr},
    {"wsa", "http://schemas.xmlsoap.org/ws/2004/08/addressing", nullptr, nullptr},
    {"wst", transfer_schema, nullptr, nullptr},
    {"wprt", print_schema, nullptr, nullptr},
    {"wse", eventing_schema, nullptr, nullptr},
    {"mex", "http://schemas.xmlsoap.org/ws/2004/09/mex", nullptr, nullptr},
    {"wsdp", "http://schemas.xmlsoap.org/ws/2006/02/devprof", nullptr, nullptr},
    {"PNPX", "http://schemas.microsoft.com/windows/pnpx/2005/10", nullptr, nullptr},
    {"UNS1", "http://www.microsoft.com/windows/test/testdevice/11/2005", nullptr, nullptr},
    {nullptr, nullptr, nullptr, nullptr}};

std::string textOf(const char* text) {
    return text ? text : "";
}
ServiceRequest::Text given(const char* text) {
    return text ? std::optional<std::string>(text) : std::nullopt;
}
// Line breaks come with long addresses.
std::string packed(const char* text) {
    std::string result = textOf(text);
    std::erase_if(result, [](char c) { return c <= ' ' || c > '~'; });
    return result;
}
std::string addressOf(const wsa__EndpointReference* endpoint) {
    return endpoint ? packed(endpoint->Address) : "";
}
char* writable(const std::string& text) { // the library does not write to what it is given
    return text.empty() ? nullptr : const_cast<char*>(text.c_str());
}

void readSubscription(const wse__Request& message, ServiceRequest& request) {
    SubscriptionRequest& subscribe = request.subscribe.emplace();
    if (message.Filter) subscribe.filter = packed(message.Filter->__item);
    if (message.Delivery) subscribe.delivery_mode = textOf(message.Delivery->Mode);
    subscribe.expires = packed(message.Expires);
    if (!message.EndTo) return;
    subscribe.sink = packed(message.EndTo->wsa__Address);
    for (const wse__Reference* reference :
         {message.EndTo->wsa__ReferenceParameters, message.EndTo->wsa__ReferenceProperties})
        if (reference && reference->Identifier) subscribe.reference = reference->Identifier;
}

void readPrinting(const wprt__Request& message, ServiceRequest& request) {
    request.job_id = given(message.JobId);
    request.last_document = given(message.LastDocument);
    request.event_rate = given(message.EventRate);
    if (message.DocumentDescription) {
        request.compression = given(message.DocumentDescription->Compression);
        request.format = given(message.DocumentDescription->Format);
    }
    if (message.PrintTicket && message.PrintTicket->JobDescription) {
        request.has_job_description = true;
        request.job_name = given(message.PrintTicket->JobDescription->JobName);
        request.user = given(message.PrintTicket->JobDescription->JobOriginatingUserName);
    }
    if (!message.RequestedElements) return;
    for (int i = 0; i < message.RequestedElements->__sizeName; ++i)
        request.elements.push_back(packed(message.RequestedElements->Name[i]));
}

void address(SOAP_ENV__Header& header, const std::string& to, const std::string& action, const std::string& id,
             const std::string& relates_to = "") {
    header.wsa__To = const_cast<char*>(to.c_str());
    header.wsa__Action = writable(action);
    header.wsa__MessageID = writable(id);
    header.wsa__RelatesTo = writable(relates_to);
}

} // namespace

std::optional<ServiceRequest> readServiceRequest(std::string_view text) {
    soap_kit::Incoming incoming(text, names);
    if (!incoming.isEnvelope()) return {};
    const SOAP_ENV__Header& header = incoming.header();
    ServiceRequest request{.action = packed(header.wsa__Action),
                           .id = packed(header.wsa__MessageID),
                           .reply_to = addressOf(header.wsa__ReplyTo),
                           .fault_to = addressOf(header.wsa__FaultTo),
                           .from = addressOf(header.wsa__From),
                           .subscription = textOf(header.wse__Identifier),
                           .service = textOf(header.UNS1__ServiceIdentifier)};
    if (!incoming.valid()) return request; // some messages are all header
    if (request.action.starts_with(eventing_schema)) {
        wse__Request message;
        if (!incoming.read(soap_get_wse__Request, &message)) return {};
        readSubscription(message, request);
    } else if (request.action.starts_with(print_schema)) {
        wprt__Request message;
        if (!incoming.read(soap_get_wprt__Request, &message)) return {};
        readPrinting(message, request);
    }
    return request;
}

std::string writeServiceAnswer(const ServiceRequest& request, const std::string& action,
                               const std::string& content) {
    soap_kit::Outgoing outgoing(names);
    const std::string to = !request.reply_to.empty()             ? request.reply_to
                           : action.starts_with(eventing_schema) ? anonymous
                                                                 : request.from;
    const std::string id = (action.starts_with(print_schema) ? "uuid:" : "urn:uuid:") + newIdentifier();
    address(outgoing.header(), to, action, id, request.id);
    return outgoing.writeXml(content);
}

std::string writeServiceFault(const ServiceRequest& request, const Fault& fault) {
    soap_kit::Outgoing outgoing(names);
    const std::string to = !request.fault_to.empty()   ? request.fault_to
                           : !request.reply_to.empty() ? request.reply_to
                                                       : request.from;
    const std::string action = fault_action, id = "uuid:" + newIdentifier();
    address(outgoing.header(), to, action, id, request.id);
    return outgoing.writeFault(fault.reason, fault.detail, fault.code, fault.is_senders);
}

std::string writeEvent(const Subscription& subscription, const std::string& content) {
    soap_kit::Outgoing outgoing(names);
    const std::string to = "http://" + subscription.host + ":" + subscription.port + "/" + subscription.path,
                      id = "uuid:" + newIdentifier();
    address(outgoing.header(), to, subscription.event, id);
    outgoing.header().wse__Identifier = writable(subscription.reference);
    return outgoing.writeXml(content);
}

} // namespace vireo
