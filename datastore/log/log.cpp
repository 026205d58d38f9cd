#include "datastore/log/log.h"

#include "datastore/log/log_record.h"
#include "datastore/log/logging_manager.h"
#include "platform/console.h"

#include <cerrno>

namespace vireo {

namespace {

const char* baseName(const char* file) {
    const char* backslash = file ? std::strrchr(file, '\\') : nullptr;
    return backslash ? backslash + 1 : file;
}

LogRecord makeRecord(uint32_t level, LogCode code, const char* file, int line, uint32_t module,
                     uint32_t sub_code, int cause) {
    LogRecord record{.level = level,
                     .code = code,
                     .module = module,
                     .sub_code = sub_code,
                     .cause = cause,
                     .line = line,
                     .file = baseName(file),
                     .error_number = errno,
                     .seconds = static_cast<uint32_t>(tick64Get() / static_cast<unsigned>(sysClkRateGet())),
                     .task = taskIdSelf()};
    if (const char* name = taskName(record.task))
        BoundedText(record.task_name, sizeof record.task_name).add(name);
    taskPriorityGet(record.task, &record.priority);
    return record;
}

void toConsole(const LogRecord& record) {
    char buffer[longest_log_text + 80];
    BoundedText line(buffer, sizeof buffer - 1);
    printLine(line, record);
    buffer[line.length()] = '\n';
    eztConsoleOut(buffer, static_cast<int>(line.length()) + 1);
}

// Who reports a fatal error is stopped for good. That also lets go of the task lock, should it hold it.
void take(const LogRecord& record) {
    toConsole(record);
    lmKeep(record);
    while (record.level == log_fatal)
        taskSuspend(0);
    errno = record.error_number;
}

} // namespace

void lmcLogV(uint32_t level, LogCode code, const char* file, int line, uint32_t module, uint32_t sub_code,
             int cause, const char* format, va_list arguments) {
    LogRecord record = makeRecord(level, code, file, line, module, sub_code, cause);
    BoundedText(record.text, sizeof record.text).vprint(format, arguments);
    take(record);
}

void lmcLog(uint32_t level, LogCode code, const char* file, int line, uint32_t module, uint32_t sub_code,
            int cause, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    lmcLogV(level, code, file, line, module, sub_code, cause, format, arguments);
    va_end(arguments);
}

void lmcLogMemory(uint32_t level, LogCode code, uint32_t module, uint32_t sub_code, int cause,
                  std::initializer_list<const void*> addresses) {
    LogRecord record = makeRecord(level, code, nullptr, code & 0xFFFF, module, sub_code, cause);
    BoundedText text(record.text, sizeof record.text);
    dumpArgs(text, addresses);
    take(record);
}

void vireoLogError(uint32_t module, uint32_t sub_code, std::initializer_list<const void*> addresses) {
    lmcLogMemory(log_error, 0x5B0100E7, module, sub_code, cause_failed, addresses);
}

void vireoLogAssert(bool condition, uint32_t module, uint32_t sub_code,
                    std::initializer_list<const void*> addresses) {
    if (!condition) lmcLogMemory(log_fatal, 0x5B0100FE, module, sub_code, cause_failed, addresses);
}

void logInfo(LogCode code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    lmcLogV(log_info, code, nullptr, code & 0xFFFF, 0, 0, cause_failed, format, arguments);
    va_end(arguments);
}

void logError(LogCode code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    lmcLogV(log_error, code, nullptr, code & 0xFFFF, 0, 0, cause_failed, format, arguments);
    va_end(arguments);
}

void logFatal(LogCode code, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    lmcLogV(log_fatal, code, nullptr, code & 0xFFFF, 0, 0, cause_failed, format, arguments);
    __builtin_unreachable();
}

} // namespace vireo
