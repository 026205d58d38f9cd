// What tasks read and write without opening it: the standard descriptors, and the printf family on them.

#include "platform/console.h"
#include "platform/device.h"
#include "platform/errors.h"
#include "platform/task_record.h"

#include <cstdarg>
#include <cstring>
#include <string>

namespace vireo {

namespace {

int globStdFd[standard_descriptors] = {stdin_number, stdout_number, stderr_number};
bool ioSystemInitialized = false; // before, everything that is printed goes to the console

bool isStandard(int number) {
    return number >= 0 && number < standard_descriptors;
}

// The standard devices end at the console, also when a task has crossed them over.
bool isRedirected(int descriptor) {
    return descriptor > stderr_number;
}

int readStandard(void* buffer, int length) {
    const int descriptor = currentTask().standard[stdin_number];
    if (descriptor == -1) return fail(error_bad_descriptor);
    return isRedirected(descriptor) ? read(descriptor, buffer, length) : eztConsoleIn(buffer, length);
}

int writeStandard(int number, const void* buffer, int length) {
    const int descriptor = ioSystemInitialized ? currentTask().standard[number] : number;
    if (descriptor == -1) return fail(error_bad_descriptor);
    return isRedirected(descriptor) ? write(descriptor, buffer, length) : eztConsoleOut(buffer, length);
}

int taskWriteToStdout(const void* buffer, int length) {
    return writeStandard(stdout_number, buffer, length);
}
int taskWriteToStderr(const void* buffer, int length) {
    return writeStandard(stderr_number, buffer, length);
}

std::string format(const char* format, va_list arguments) {
    char line[256];
    va_list again;
    va_copy(again, arguments);
    const int length = std::vsnprintf(line, sizeof line, format, arguments);
    std::string text;
    if (length >= static_cast<int>(sizeof line)) {
        text.resize(static_cast<size_t>(length));
        std::vsnprintf(text.data(), text.size() + 1, format, again);
    } else if (length > 0) {
        text.assign(line, static_cast<size_t>(length));
    }
    va_end(again);
    return text;
}

} // namespace

// ------------------------------------------------------------------------------------------------------- start-up

void taskLibInit() {
    if (ioSystemInitialized) return;
    GenericIfaceDeviceInit("/dev/stdin", readStandard, nullptr, nullptr);
    GenericIfaceDeviceInit("/dev/stdout", nullptr, taskWriteToStdout, nullptr);
    GenericIfaceDeviceInit("/dev/stderr", nullptr, taskWriteToStderr, nullptr);
    const int in = open("/dev/stdin", open_read_only), out = open("/dev/stdout", open_write_only),
              errors = open("/dev/stderr", open_write_only);
    printf("STDIN is %d\n", in);
    printf("STDOUT is %d\n", out);
    printf("STDERR is %d\n", errors);
    ioSystemInitialized = true;
    startTaskDeletion();
}

// --------------------------------------------------------------------------------------------------- descriptors

int ioTaskStdGet(TaskId id, int number) {
    const Task* task = findTask(id);
    return task && isStandard(number) ? task->standard[number] : fail(error_bad_descriptor);
}

int ioTaskStdSet(TaskId id, int number, int descriptor) {
    Task* task = findTask(id);
    if (!task || !isStandard(number)) return fail(error_bad_descriptor);
    // The debug console keeps its own, whoever has it call something.
    if (std::strcmp(task->name, "DBG Console") != 0) task->standard[number] = descriptor;
    return 0;
}

int ioGlobalStdGet(int number) {
    return isStandard(number) ? globStdFd[number] : fail(error_bad_descriptor);
}

int ioGlobalStdSet(int number, int descriptor) {
    if (!isStandard(number)) return fail(error_bad_descriptor);
    globStdFd[number] = descriptor;
    forEachTask([=](Task& task) { task.standard[number] = descriptor; });
    return 0;
}

// ------------------------------------------------------------------------------------------------------ printing

int vprintf(const char* text, va_list arguments) {
    const std::string line = format(text, arguments);
    return taskWriteToStdout(line.data(), static_cast<int>(line.size()));
}

int printf(const char* text, ...) {
    va_list arguments;
    va_start(arguments, text);
    const int count = vprintf(text, arguments);
    va_end(arguments);
    return count;
}

int fdprintf(int descriptor, const char* text, ...) {
    va_list arguments;
    va_start(arguments, text);
    const std::string line = format(text, arguments);
    va_end(arguments);
    return write(descriptor, line.data(), static_cast<int>(line.size()));
}

int puts(const char* text) {
    return printf("%s\n", text);
}

int putchar(int character) {
    const char byte = static_cast<char>(character);
    return taskWriteToStdout(&byte, 1) == 1 ? static_cast<unsigned char>(byte) : -1;
}

} // namespace vireo
