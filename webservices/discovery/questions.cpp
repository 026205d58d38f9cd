#include "webservices/discovery/discovery.h"

#include <algorithm>

namespace vireo {

namespace {

constexpr size_t shortest_id = 4;
constexpr std::string_view our_type = "qvDevice";

// Desktop systems ask for devices of the Devices Profile, and for printers among them.
bool isPrinterType(std::string_view type) {
    return type == "wsdp:Device" || type.substr(type.rfind(':') + 1) == "PrintDeviceType";
}

bool matches(std::string_view types) {
    if (types.find(our_type) != types.npos) return true;
    bool found = false;
    while (!types.empty()) {
        const size_t end = std::min(types.find(' '), types.size());
        if (end > 0 && !isPrinterType(types.substr(0, end))) return false;
        found |= end > 0;
        types.remove_prefix(std::min(end + 1, types.size()));
    }
    return found;
}

bool endsWithItsFirst(std::string_view action, std::string_view word) {
    return action.ends_with(word) && action.find(word) == action.size() - word.size();
}

} // namespace

bool isProbeForUs(const DiscoveryQuestion& question) {
    return question.asks == DiscoveryAsks::who_is_there && endsWithItsFirst(question.action, "Probe") &&
           question.id.size() >= shortest_id && question.to.size() >= shortest_id &&
           (question.to == discovery_everybody || !question.to.starts_with("urn:"));
}

bool isForUs(const DiscoveryQuestion& question, std::string_view our_endpoint) {
    if (question.asks == DiscoveryAsks::for_details)
        return endsWithItsFirst(question.action, "Resolve") && question.endpoint == our_endpoint;
    return isProbeForUs(question) && matches(question.types);
}

bool wantsDetails(const DiscoveryQuestion& question) {
    return question.asks == DiscoveryAsks::for_details || question.types.find(our_type) != std::string::npos;
}

std::string briefDeviceId(std::string_view device_id) {
    std::string brief;
    while (!device_id.empty()) {
        const std::string_view field = device_id.substr(0, device_id.find(';'));
        for (const std::string_view wanted : {"MFG:", "MDL:", "DES:"})
            if (field.starts_with(wanted)) brief.append(field) += ';';
        device_id.remove_prefix(std::min(field.size() + 1, device_id.size()));
    }
    return brief;
}

} // namespace vireo
