#pragma once

namespace vireo {

// A port that has just come up lets only authentication frames pass, until somebody opens it. On a device that does not
// authenticate itself to the network, that is this task. Start-up only: 0, or -1.
int openPortWhenLinked();

} // namespace vireo
