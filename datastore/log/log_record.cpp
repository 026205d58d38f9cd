#include "datastore/log/log_record.h"

#include "board/kernel/memory.h"
#include "datastore/log/log_modules.h"

#include <cctype>

namespace vireo {

namespace {

constexpr uintptr_t bytes_in_line = 16;

const char* levelName(uint32_t level) {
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

// A code word's parts: module, file, line
unsigned moduleOf(LogCode code) {
    return code >> 24;
}
unsigned fileOf(LogCode code) {
    return code >> 16 & 0xFF;
}
unsigned lineOf(LogCode code) {
    return code & 0xFFFF;
}

// The length of the visible character that the text starts with, in UTF-8; 0 for blanks, controls and broken ones.
size_t visibleCharacter(const char* text) {
    const auto byte = [=](size_t at) { return static_cast<uint8_t>(text[at]); };
    if (byte(0) < 0x80) return byte(0) > ' ' && byte(0) != 0x7F;
    const size_t length = byte(0) < 0xC2 ? 0 : byte(0) < 0xE0 ? 2 : byte(0) < 0xF0 ? 3 : byte(0) < 0xF5 ? 4 : 0;
    for (size_t i = 1; i < length; ++i)
        if ((byte(i) & 0xC0) != 0x80) return 0;
    const bool control = byte(0) == 0xC2 && byte(1) < 0xA0;
    return control ? 0 : length;
}

void addReadable(BoundedText& out, const char* text) {
    bool after_gap = false, first = true;
    while (*text) {
        const size_t length = visibleCharacter(text);
        if (length > 0) {
            if (after_gap && !first) out.add(" ");
            out.add({text, length});
            first = false;
        }
        after_gap = length == 0;
        text += std::max<size_t>(length, 1);
    }
}

// The tables are as wide as the card's own words: of an address they show the lower half.
unsigned word(uintptr_t address) {
    return static_cast<unsigned>(address);
}

} // namespace

void printLine(BoundedText& out, const LogRecord& record) {
    out.print("%s 0x%08x ", levelName(record.level), record.code);
    addReadable(out, record.task_name);
    out.add(": ");
    addReadable(out, record.text);
}

void printBanner(BoundedText& out, const LogRecord& record) {
    out.print("\n%s: error=0x%x loc=0x%x (mod=0x%x file=0x%x line=%d)\n",
              record.level == log_fatal ? "FATAL ERROR" : "ERROR", record.errorWord(), record.code,
              moduleOf(record.code), fileOf(record.code), lineOf(record.code));
}

void printRecord(BoundedText& out, const LogRecord& record) {
    constexpr unsigned minute = 60, hour = 60 * minute, day = 24 * hour;
    char unnamed[16];
    const char* module = nameOfLogModule(record.module);
    if (!module) {
        std::snprintf(unnamed, sizeof unnamed, "[0x%x]", record.module);
        module = unnamed;
    }
    const unsigned time = record.seconds;
    out.print("\n%s: mod=%s sub=0x%x task=%s tid=0x%x pri=%d errno=0x%x\n", levelName(record.level), module,
              record.sub_code, record.task_name, static_cast<unsigned>(record.task), record.priority,
              static_cast<unsigned>(record.error_number));
    out.print("file=%s:%d  (mod=0x%x file=%d line=%d) (%d %2.2d:%2.2d:%2.2d)\n%s",
              record.file ? record.file : "(unk)", record.line, moduleOf(record.code), fileOf(record.code),
              lineOf(record.code), time / day, time % day / hour, time % hour / minute, time % minute,
              record.text);
}

// Whatever lies there is shown, also what the sanitizer keeps others from touching.
__attribute__((no_sanitize_address)) static uint8_t byteAt(uintptr_t address) {
    return *reinterpret_cast<const uint8_t*>(address);
}

static void memoryLine(BoundedText& out, uintptr_t line, uintptr_t start, uintptr_t end) {
    out.print("%8x: ", word(line));
    char characters[bytes_in_line + 1] = "";
    for (uintptr_t at = 0; at < bytes_in_line; ++at) {
        if (line + at < start || line + at >= end) {
            out.add("   ");
            characters[at] = ' ';
            continue;
        }
        const uint8_t byte = byteAt(line + at);
        out.print("%2.2x ", byte);
        characters[at] = byte < 0x80 && std::isprint(byte) ? static_cast<char>(byte) : '.';
    }
    out.print(" %s\n", characters);
}

void formatMem(BoundedText& out, const void* address, int length) {
    auto start = reinterpret_cast<uintptr_t>(address);
    auto size = static_cast<uintptr_t>(length);
    if (length < 0) {
        size = uintptr_t{0} - size;
        start = start + 1 - size;
    }
    if (!kernel::readable(reinterpret_cast<const void*>(start), size)) {
        out.print("%8x: invalid ptr, may be a non-pointer argument\n", word(start));
        return;
    }
    for (uintptr_t line = start & ~(bytes_in_line - 1); line < start + size; line += bytes_in_line)
        memoryLine(out, line, start, start + size);
}

void dumpArgs(BoundedText& out, std::initializer_list<const void*> addresses) {
    constexpr size_t full_enough = 521;
    int number = 0;
    out.add("\n");
    for (const void* address : addresses) {
        if (!address || out.length() >= full_enough) return;
        out.print("arg: %d, addr: 0x%08x\n", ++number, word(reinterpret_cast<uintptr_t>(address)));
        formatMem(out, address, bytes_in_line);
    }
}

} // namespace vireo
