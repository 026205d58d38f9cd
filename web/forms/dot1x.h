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
};

Dot1xChoice presentDot1x();

// Stages what differs. 0, or the refusal.
int dot1xWriteConfigToTrans(SessionValues& session, const Dot1xChoice& choice);

const std::optional<Dot1xChoice>& wizardsDot1x(); // once its step was passed
void forgetDot1x();

} // namespace vireo
