#pragma once

// WS-Discovery: clients ask the network who is there, and the card answers. It also says when it comes, changes and goes.

#include "webservices/discovery/messages.h"

namespace vireo {

int wsdInit(); // settings and ports
int wsdActv(); // the task

std::string answerToWebProbe(std::string_view question); // "": none

// Whether the card answers. Of what is no question for it, it takes no notice.
bool isForUs(const DiscoveryQuestion& question, std::string_view our_endpoint);
bool isProbeForUs(const DiscoveryQuestion& question); // whatever is looked for
bool wantsDetails(const DiscoveryQuestion& question);

// Of a printer's device ID only who made it and what it is: "MFG:...;MDL:...;DES:...;"
std::string briefDeviceId(std::string_view device_id);

} // namespace vireo
