#pragma once

#include <string>

namespace vireo {

int createAgentSettings(); // start-up only; 0 or -1

// The administrator's password, for who cannot wait until a session is free. It takes the set community along, as in a session.
int setPasswordAtOnce(const std::string& password); // negative when it is refused

} // namespace vireo
