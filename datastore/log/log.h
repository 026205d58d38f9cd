#pragma once

// Reporting errors. An ERROR is remembered and told; a FATAL one is the firmware's assertion: it stops the task
// that reports it, and the call does not return. Reporting never fails, never waits for a peer, and keeps
// `errno`.
//
//     logError(0x13060096, "stored value of key 0x%x cut from %d to %d bytes", key, length, max_size);

#include <cstdarg>
#include <cstdint>
#include <initializer_list>

namespace vireo {

inline constexpr uint32_t log_entry = 1, log_exit = 2, log_info = 4, log_error = 8, log_fatal = 0x10,
                          log_module_test = 0x1000;

// Where a report comes from: module number << 24 | number of the source file in the module << 16 | line.
using LogCode = uint32_t;

inline constexpr int cause_no_memory = 6, cause_bad_handle = 8, cause_bad_argument = 9, cause_failed = 10;

// The short way: cause 10, no module id.
void logInfo(LogCode code, const char* format, ...) __attribute__((format(printf, 2, 3)));
void logError(LogCode code, const char* format, ...) __attribute__((format(printf, 2, 3)));
[[noreturn]] void logFatal(LogCode code, const char* format, ...) __attribute__((format(printf, 2, 3)));

// All details. `file` may be null; `module` is an id from `qvLogModuleRegister` or a fixed word; `cause` is a
// small number of the caller's choice.
void lmcLog(uint32_t level, LogCode code, const char* file, int line, uint32_t module, uint32_t sub_code,
            int cause, const char* format, ...) __attribute__((format(printf, 8, 9)));
void lmcLogV(uint32_t level, LogCode code, const char* file, int line, uint32_t module, uint32_t sub_code,
             int cause, const char* format, va_list arguments);

// Reports the 16 bytes of memory at each address in place of a text.
void lmcLogMemory(uint32_t level, LogCode code, uint32_t module, uint32_t sub_code, int cause,
                  std::initializer_list<const void*> addresses);

// For services that only have addresses to show: an error, and a fatal one when the condition is false.
void vireoLogError(uint32_t module, uint32_t sub_code, std::initializer_list<const void*> addresses);
void vireoLogAssert(bool condition, uint32_t module, uint32_t sub_code,
                    std::initializer_list<const void*> addresses);

// Registers a module of the log under a name of up to 39 characters, and gives it an id. The 41st module gets
// none. The self test (may be null) can then be started by that name.
using ModuleTest = void (*)();
void qvLogModuleRegister(uint32_t* id, const char* name, ModuleTest self_test = nullptr);

} // namespace vireo
