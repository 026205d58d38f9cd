#pragma once

namespace vireo {

int createAgentSettings(); // start-up only; 0 or -1

} // namespace vireo
