#include "datastore/log.h"

#include "platform/console.h"
#include "platform/task.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <string>

namespace vireo {

static const char* levelName(uint32_t level) {
    switch (level) {
    case log_entry:
        return "ENTRY";
    case log_exit:
        return "EXIT";
    case log_info:
        return "INFO";
    case log_error:
        return "ERROR";
    case log_fatal:
        return "FATAL";
    case log_module_test:
        return "Module Test";
    default:
        return "(unknown)";
    }
}

static void print(uint32_t level, LogCode code, int cause, const char* text) {
    char line[1000];
    int length = snprintf(line, sizeof line, "%s: error=0x%x loc=0x%x: %s\n", levelName(level),
                          (code >> 24 << 8) + cause, code, text);
    length = std::min<int>(length, sizeof line - 1);
    eztConsoleOut(line, length);
}

// Who reports a FATAL error is stopped for good.
static void stopIfFatal(uint32_t level) {
    while (level == log_fatal)
        taskSuspend(0);
}

void lmcLogV(uint32_t level, LogCode code, const char*, int, uint32_t, uint32_t, int cause, const char* format,
             va_list arguments) {
    int saved_errno = errno;
    char text[700];
    vsnprintf(text, sizeof text, format, arguments);
    print(level, code, cause, text);
    stopIfFatal(level);
    errno = saved_errno;
}

void lmcLog(uint32_t level, LogCode code, const char* file, int line, uint32_t module, uint32_t sub_code,
            int cause, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    lmcLogV(level, code, file, line, module, sub_code, cause, format, arguments);
    va_end(arguments);
}

void lmcLogMemory(uint32_t level, LogCode code, uint32_t, uint32_t, int cause,
                  std::initializer_list<const void*> addresses) {
    int saved_errno = errno;
    std::string text;
    for (const void* address : addresses) {
        char word[32];
        snprintf(word, sizeof word, " %p", address);
        text += word;
    }
    print(level, code, cause, text.c_str());
    stopIfFatal(level);
    errno = saved_errno;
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

void qvLogModuleRegister(uint32_t* id, const char*, ModuleTest) {
    constexpr int most_modules = 40, in_first_range = 28;
    constexpr uint32_t first_range = 0xC0000000, second_range = 0xE0000000;
    static int registered = 0;
    if (registered == most_modules) return;
    *id = registered < in_first_range ? first_range + (1u << registered)
                                      : second_range + (1u << (registered - in_first_range));
    ++registered;
}

} // namespace vireo
