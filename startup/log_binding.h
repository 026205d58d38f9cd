#pragma once

namespace vireo {

// Give the log (datastore/log/log_outlets.h) its ways out, as soon as they are there. Start-up only.
void bindLogToPrinter(); // also to the texts
void bindLogToNetwork();

} // namespace vireo
