#pragma once

// The schemas that the device's data belongs to. Clients use these prefixes, and no others.

#include <string_view>
#include <utility>

namespace vireo {

inline constexpr std::pair<std::string_view, std::string_view> data_schemas[] = {
    {"dd", "urn:vireo:dictionaries:1.0"},
    {"xdm", "urn:vireo:device-data:1.1"},
    {"xsi", "http://www.w3.org/2001/XMLSchema-instance/"},
    {"bsi", "urn:vireo:service-interface:2003-08-21"},
    {"wsdl", "http://schemas.xmlsoap.org/wsdl/"},
    {"ipsec", "urn:vireo:ipsec:2006-08-14"},
    {"tt", "urn:vireo:capabilities:1.1"},
    {"qbxsi", "urn:vireo:set-intent:2.0"},
    {"qbxsc", "urn:vireo:set-capabilities:2.0"},
    {"xs", "http://www.w3.org/2001/XMLSchema/"},
    {"pwg", "urn:vireo:semantic-model:1.0"},
};
inline constexpr std::string_view set_intent_schema = "urn:vireo:set-intent:2.0";

} // namespace vireo
