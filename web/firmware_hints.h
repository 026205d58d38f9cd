#pragma once

// For the page of the firmware: how the latest download gets on.

#include "kits/http/request.h"

#include <string>

namespace vireo {

std::string downloadStatus(http::EwsContext* context); // "" when there was none
std::string downloadInitiator();                       // who brings it now; "" for nobody

} // namespace vireo
