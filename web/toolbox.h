#pragma once

#include "kits/http/request.h"
#include "web/page.h"

#include <string>

namespace vireo {

// The link with what the management program wants to see in each address; the link itself without one.
std::string withToolbox(http::EwsContext* context, std::string link);

} // namespace vireo
