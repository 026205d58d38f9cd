#include "datastore/test_store.h"

#include "platform/debug_console.h"
#include "platform/pipe.h"

#include <gtest/gtest.h>

namespace vireo {

TEST(DataStoreConsole, CreatesWritesReadsAndWatchesKeys) {
    TestFlash flash;
    TestStart start(flash);
    pipeDevCreate("/pipe/output", 200, 300);
    const int output = open("/pipe/output", open_read_write);
    ioctl(output, fio_no_wait, 1);
    ioGlobalStdSet(1, output);
    ioTaskStdSet(0, 1, output);
    const auto printed = [&](const char* command) {
        char line[200], piece[300];
        std::string text;
        strcpy(line, command);
        consoleCommand(line);
        taskDelay(1);
        for (int length; (length = read(output, piece, sizeof piece)) > 0;)
            text.append(piece, length);
        return text;
    };

    const struct {
        const char *command, *answer;
    } steps[] = {
        {"dmNew 0x08770001 \"5\"", "(0x0)"},
        {"dmWatch 0x08770001", "return value"},
        {"dmSetFromString 0x08770001 \"6\"", "0x08770001[0] = 6 (0x6) by "},
        {"dmIncrement 0x08770001 2", "0x08770001[0] = 0 "},
        {"dmPrint 0x08770001", "8 (0x8)\n"},
        {"dmNew 0x18770002 \"some text\"", "(0x0)"},
        {"dmPrint 0x18770002", "\"some text\"\n"},
        {"dmNew 0x10770003", "(0x0)"},
        {"dmPrint 0x10770003", "00 00 "},
        {"dmKeys 0x77", "0x18770002  10 of at most 256 bytes, 1 instances\n"},
        {"dmNew 0x88770004 \"3\"", "(0x0)"},
        {"dmSaved", "0x88770004[0] 3 (0x3)\n"},
        {"dmPrint 0x08770009", "failed with error 0x3130005\n"},
    };
    for (const auto& [command, answer] : steps)
        EXPECT_NE(printed(command).find(answer), std::string::npos) << command << " lacks " << answer;
    ioGlobalStdSet(1, 1);
    ioTaskStdSet(0, 1, 1);
}

} // namespace vireo
