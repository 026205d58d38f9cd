#include "platform/report.h"

#include "platform/console.h"

#include <cstdio>

namespace vireo {

static void toConsole(Severity severity, uint32_t code, const char* text) {
    char line[200];
    const int length = std::snprintf(line, sizeof line, "%s 0x%08x %s\n",
                                     severity == Severity::fatal ? "FATAL" : "ERROR", code, text);
    eztConsoleOut(line, length < static_cast<int>(sizeof line) ? length : static_cast<int>(sizeof line) - 1);
}

static ReportSink report_sink = toConsole;

void setReportSink(ReportSink sink) {
    report_sink = sink ? sink : toConsole;
}

void report(Severity severity, uint32_t code, const char* text) {
    report_sink(severity, code, text);
}

} // namespace vireo
