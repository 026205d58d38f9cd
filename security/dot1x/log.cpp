/*
 * Keeps the latest login messages in memory and breaks them into lines for display. Known events
 * come in as a LogMessage, are looked up in a table and then take the same way as free text, so
 * the limits on length and number hold for both. Trimming happens on adding; lines() only reads.
 */
#include "security/dot1x/log.h"

namespace vireo {

static constexpr const char* texts[] = {
    "EAPOL-Start sent",
    "EAP-Identity request received",
    "EAP-NAK sent",
    "EAP notification received",
    "EAP response notification sent",
    "EAPOL log-off sent",
    "EAP-Failure received",
    "Invalid user name, check the user name entered on Orvane",
    "Invalid password, check the password entered on Orvane",
    "Orvane Server ID verification failed",
    "Error while verifying server name",
    "Start EAP-MSCHAPv2 client authentication",
    "EAP-MSCHAPv2 client authentication finished successfully",
    "EAP-MSCHAPv2 client authentication failed",
    "Start EAP-GTC client authentication",
    "EAP-GTC client authentication finished successfully",
    "EAP-GTC client authentication failed",
    "Start PEAP server authentication",
    "PEAP server authentication finished successfully",
    "Start TLS server authentication",
    "TLS server authentication finished successfully",
    "Start TLS client authentication",
    "TLS client authentication finished successfully",
    "Start LEAP server authentication",
    "LEAP server authentication finished successfully",
    "Start LEAP client authentication",
    "LEAP client authentication finished successfully",
};
// The enum's value is the index into texts. This catches a missing text but not two in the wrong
// order, and it must name the new last message when the enum grows at its end.
static_assert(std::size(texts) == static_cast<size_t>(LogMessage::leap_client_good) + 1);

void Dot1xLog::add(LogMessage message) {
    add(texts[static_cast<size_t>(message)]);
}

void Dot1xLog::add(const std::string& text) {
    constexpr size_t longest = 511, most = 100;
    // The cut bounds the memory: at most 100 entries of 511 characters remain.
    entries_.push_back(text.substr(0, longest));
    if (entries_.size() > most) entries_.pop_front();
}

std::vector<std::string> Dot1xLog::lines() const {
    constexpr size_t longest = 92;
    std::vector<std::string> lines;
    // An entry of 511 characters gives five lines of 92 and one of 51; an empty entry gives none.
    for (const std::string& entry : entries_)
        for (size_t place = 0; place < entry.size(); place += longest)
            lines.push_back(entry.substr(place, longest));
    return lines;
}

} // namespace vireo
