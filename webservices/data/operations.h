#pragma once

// What clients ask of the data service, as texts.

#include "webservices/data/sessions.h"

namespace vireo {

inline constexpr size_t longest_request = 2143279;

std::string answerDataRequest(std::string_view request, ServiceSessions& sessions); // a fault, if need be

} // namespace vireo
