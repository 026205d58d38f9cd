#pragma once

// How the platform itself says that something went wrong. The logging manager stands above it and takes its reports over
// when it starts (`setReportSink`); until then they go to the console.
//
// Services do not use this, but the log (datastore/log/log.h).

#include <cstdint>

namespace vireo {

enum class Severity : uint32_t { error = 8, fatal = 0x10 };

void report(Severity severity, uint32_t code, const char* text);
inline void reportError(uint32_t code, const char* text = "") {
    report(Severity::error, code, text);
}
inline void reportFatal(uint32_t code, const char* text = "") {
    report(Severity::fatal, code, text);
}

using ReportSink = void (*)(Severity severity, uint32_t code, const char* text);
void setReportSink(ReportSink sink);

} // namespace vireo
