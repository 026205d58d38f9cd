/*
 * Keeps a list of named tests and carries what a running test says, through a message queue, to
 * whoever reads it. moduleTestRegister fills the list, moduleTestStart runs an entry with
 * bInModTest raised, and moduleTestLog queues text only while that flag is up. moduleTestRead then
 * takes the pieces out one by one without waiting. vireo_modtestinit has to come first, since a
 * null queue makes registering, logging and reading give up.
 */
#include "datastore/log/self_tests.h"

#include "datastore/dm.h"
#include "platform/bounded_text.h"
#include "platform/io.h"
#include "platform/message_queue.h"
#include "platform/symbols.h"
#include "platform/task.h"

#include <deque>
#include <string>

namespace vireo {

namespace {

constexpr int most_messages = 400;

std::deque<ModuleTestEntry> modInfoHead; // entries stay where they are
// One place for all callers of moduleTestInfo: a walk begun with `first` also moves a walk that is
// still under way.
size_t itModTestInfoEntry = 0;           // how far `moduleTestInfo` has come
MsgQ* modTestMsgQ = nullptr;             // null: no registry
bool bInModTest = false;
uint32_t myMODTEST = 0;

std::string shortName(std::string_view name) {
    return std::string(name.substr(0, sizeof ModuleTestEntry::name - 1));
}

bool startable(const ModuleTestEntry& entry) {
    return entry.test || entry.key;
}

// The registry's own test
void modTest() {
    char name[sizeof ModuleTestEntry::name];
    for (bool first = true; moduleTestInfo(first, name); first = false) {
    }
}

// The terminator travels with the text, so 4 characters take 5 bytes. With a timeout of 0 a full
// queue refuses at once.
bool queue(const BoundedText& text) {
    return msgQSend(modTestMsgQ, text.text(), static_cast<int>(text.length()) + 1, 0, message_normal) >= 0;
}

// -------------------------------------------------------------------------------------------- from the console

void showTests() {
    for (const ModuleTestEntry& entry : modInfoHead)
        printf("%-17s %s\n", entry.name, entry.test ? "routine" : entry.key ? "key" : "no test");
}

void runTest(int, const char* name, int) {
    if (!name || !moduleTestInfoLookUp(shortName(name).c_str())) {
        printf("There is no module test \"%s\"; modtestlist shows them.\n", name ? name : "");
        return;
    }
    moduleTestStart(name);
    char text[module_test_message];
    // Nothing clears the queue at a start, so pieces left unread by an earlier run are printed as
    // well.
    while (moduleTestRead(text, sizeof text) > 0)
        printf("%s\n", text);
}

const ConsoleRoutine offers[] = {{"lmcModTestList", showTests}, {"lmcModuleTest", runTest}};

} // namespace

int vireo_modtestinit() {
    if (modTestMsgQ) return 0;
    // The queue comes before the registry's own entry, because moduleTestRegister refuses every
    // name while the pointer is null.
    modTestMsgQ = msgQCreate(most_messages, module_test_message, 0);
    if (!modTestMsgQ) return -1;
    qvLogModuleRegister(&myMODTEST, "Module Test Asset", modTest);
    return 0;
}

int moduleTestRegister(const char* name, ModuleTest test, Key key) {
    if (!modTestMsgQ || !name) return module_test_refused;
    const std::string short_name = shortName(name);
    if (moduleTestInfoLookUp(short_name.c_str())) return module_test_refused;
    ModuleTestEntry entry{.test = test, .key = key};
    // `copy` writes no terminator; the zeros already in entry.name supply it, as at most 17 of the
    // 18 characters are filled.
    short_name.copy(entry.name, short_name.size());
    modInfoHead.push_back(entry);
    return 0;
}

// Whole names are compared, so callers cut theirs with shortName first; 20 letters would not match
// the 17 that were stored.
const ModuleTestEntry* moduleTestInfoLookUp(const char* name) {
    for (const ModuleTestEntry& entry : modInfoHead)
        if (!std::strcmp(entry.name, name)) return &entry;
    return nullptr;
}

const ModuleTestEntry* moduleTestInfo(bool first, char name[18]) {
    if (first) itModTestInfoEntry = 0;
    while (itModTestInfoEntry < modInfoHead.size()) {
        const ModuleTestEntry& entry = modInfoHead[itModTestInfoEntry++];
        if (!startable(entry)) continue;
        std::strcpy(name, entry.name);
        return &entry;
    }
    *name = 0;
    return nullptr;
}

void moduleTestStart(const char* text) {
    const std::string_view line = text;
    // "talker,1" gives "talker"; without a comma `find` returns npos and the whole text is the
    // name.
    const ModuleTestEntry* entry = moduleTestInfoLookUp(shortName(line.substr(0, line.find(','))).c_str());
    if (!entry || !startable(*entry)) return;
    bInModTest = true;
    // An entry with both a key and a routine is started through the key alone.
    if (entry->key)
        dmSetUint32(entry->key, 1);
    else
        entry->test();
    constexpr int time_for_output = 2;
    taskDelay(time_for_output);
    bInModTest = false;
}

void moduleTestLog(const char* name, const char* format, ...) {
    if (!modTestMsgQ || !bInModTest) return;
    char buffer[module_test_message];
    BoundedText text(buffer, sizeof buffer);
    // An empty queue counts as the start of the output and gets the heading first. If the heading
    // finds no room, the piece itself is dropped too.
    if (msgQNumMsgs(modTestMsgQ) == 0) {
        text.print("ModuleTest for %s\n<BR><HR>\n<PRE>\n", shortName(name).c_str());
        if (!queue(text)) return;
        text.clear();
    }
    va_list arguments;
    va_start(arguments, format);
    text.vprint(format, arguments);
    va_end(arguments);
    queue(text);
}

int moduleTestRead(char* buffer, int size) {
    if (size < module_test_message || !modTestMsgQ) return -1;
    const int received = msgQReceive(modTestMsgQ, buffer, size, 0);
    if (received <= 0) return 0;
    // `end` stands on the terminator. For "one\n" 5 bytes arrive, the line feed at index 3 becomes
    // the new terminator, and 4 is returned. An empty piece still gives 1, so it does not end a
    // reading loop.
    char* end = buffer + received - 1;
    if (end > buffer && end[-1] == '\n') *--end = 0;
    return static_cast<int>(end - buffer) + 1;
}

} // namespace vireo
