#pragma once

// Doing something that may never end, because it needs a lock whose holder will never run again.

#include <functional>

namespace vireo {

// Runs the work in a task of its own with the caller's priority, and waits for it that long at most. False when it has not
// ended by then: it is left behind, so it may only use what outlives the caller.
bool attempt(int seconds, std::function<void()> work);

} // namespace vireo
