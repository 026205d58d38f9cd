#pragma once

// The network task does what drivers have to do outside their interrupt handlers, and runs the stack's timers.
// Its jobs run one after the other in the order they came.

namespace vireo {

inline constexpr int network_jobs = 85;

// May come from an interrupt handler. 0, or -1 when that many jobs are waiting.
int netJobAdd(void (*routine)(void*), void* argument);

int netTaskStart(); // start-up only: 0 or -1

} // namespace vireo
