#pragma once

// Finds out whether the printer says when a job has ended: the task "tPjlApp" sends each printer that comes up
// a small job without pages and waits for the message about its end.

#include "settings/key.h"

namespace vireo {

inline constexpr Key key_end_of_job_support = 0x08350001;
enum EndOfJobSupport { end_of_job_not_reported = 0, end_of_job_reported = 1, end_of_job_unknown = 2 };

void createPjlObjects(); // start-up only: the key
void AppPjlStart();      // the task

} // namespace vireo
