#pragma once

// The messages of the services that are asked at port 3910, as texts: metadata (WS-Transfer), events (WS-Eventing), printing.

#include "webservices/printing/event_source.h"
#include "webservices/printing/fault.h"

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace vireo {

inline constexpr char transfer_schema[] = "http://schemas.xmlsoap.org/ws/2004/09/transfer",
                      eventing_schema[] = "http://schemas.xmlsoap.org/ws/2004/08/eventing";

struct ServiceRequest {
    std::string action; // "" when there is none
    std::string id, reply_to, fault_to, from;
    std::string subscription, service; // of the header

    std::optional<SubscriptionRequest> subscribe;

    // Of printing. What was not sent is nothing.
    using Text = std::optional<std::string>;
    bool has_job_description = false;
    Text job_name, user, job_id, compression, format, last_document, event_rate;
    std::vector<std::string> elements;
};

std::optional<ServiceRequest> readServiceRequest(std::string_view text); // nothing when it is none

// `content` is XML, with the prefixes of these services.
std::string writeServiceAnswer(const ServiceRequest& request, const std::string& action,
                               const std::string& content);
std::string writeServiceFault(const ServiceRequest& request, const Fault& fault);
std::string writeEvent(const Subscription& subscription, const std::string& content);

} // namespace vireo
