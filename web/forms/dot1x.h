#pragma once

// 802.1X on its own page, and as a step of the security wizard.

#include "datastore/tm.h"
#include "settings/dot1x.h"

#include <optional>
#include <string>

namespace vireo {

struct Dot1xChoice {
    uint32_t methods = 0; // of EapMethods; none: 802.1X is off
    std::string user;
    std::optional<std::string> password; // none: it stays
    std::string server;
    bool matches_exactly = false;
    uint32_t strength = 0; // CipherStrength
    uint32_t failure_action = dot1x_stay_shut;

    bool operator==(const Dot1xChoice&) const = default;
};

Dot1xChoice presentDot1x();

Dot1xChoice wizardsDot1x();                    // as chosen in it, or as it is
int stageWizardsDot1x(SessionValues& session); // 0, or the refusal
void forgetDot1x();

} // namespace vireo
