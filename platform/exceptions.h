#pragma once

// What happens when a task crashes: it reads memory that is not there, or divides by zero.

#include "platform/task.h"

#include <string>

namespace vireo {

// Called in the task that failed, which never runs again afterwards. `vector` is the number of the exception. Threads
// that `taskSpawn` did not make are the kernel's business.
using ExceptionHandler = void (*)(TaskId task, int vector, const void* address);
void lmArchExcHookAdd(ExceptionHandler handler);

// The calls that led a task to where it is, one line each; empty when there is no such task.
std::string callsOf(TaskId task);

// Where its stack ends now; null when there is no such task.
const void* stackPointerOf(TaskId task);

} // namespace vireo
